#include "reader.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

#include "tokens.h"

namespace stubgen {
namespace {

// "include/zorp10/feat.h" and "physical/feat.h" both belong to FEAT.
std::string family_of(const std::filesystem::path &path)
{
    std::string name = path.stem().string();
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::toupper(c); });
    return name;
}

const std::map<std::string_view, const char *> supplied_bodies = {{"ZORP_COPY", "copy"}, {"ZORP_RELEASE", "release"}};
const std::map<std::string_view, const char *> variants = {{"ZORP_PLACE_OPTIONAL", "place_optional"},
                                                           {"ZORP_KEEPS_PLACE", "keeps_place"},
                                                           {"ZORP_ONE_NODE", "one_node"},
                                                           {"ZORP_KEEPS_ARRAY", "keeps_array"}};
const std::map<std::string_view, Operation::Body> bodies = {{"ZORP_REMOTE", Operation::Body::remote},
                                                            {"ZORP_PHYSICAL", Operation::Body::remote},
                                                            {"ZORP_CLIENT", Operation::Body::client},
                                                            {"ZORP_LOCAL", Operation::Body::local},
                                                            {"ZORP_VERSION", Operation::Body::version}};
const std::map<std::string_view, const char *> marks = {{"ZORP_UNCHECKED", "unchecked"}, {"ZORP_ONCE", "once"},
                                                        {"ZORP_PUSH", "push"},           {"ZORP_VERDICT", "verdict"},
                                                        {"ZORP_ROOM", "room"},           {"ZORP_SUBSCRIPTION", "subscription"},
                                                        {"ZORP_WORKER", "worker"}};
const std::map<std::string_view, Way> ways = {{"ZORP_OUT", Way::out}, {"ZORP_INOUT", Way::in_out}, {"ZORP_NEW", Way::out_new}};
const std::map<std::string_view, bool Variable::*> properties = {{"ZORP_CREDENTIAL", &Variable::credential},
                                                                 {"ZORP_MASKED", &Variable::masked},
                                                                 {"ZORP_REQUIRED", &Variable::required},
                                                                 {"ZORP_WHOLE", &Variable::whole},
                                                                 {"ZORP_ORIGINAL", &Variable::original},
                                                                 {"ZORP_CARRIER", &Variable::carrier},
                                                                 {"ZORP_WIDE", &Variable::wide}};
const std::map<std::string_view, std::string Variable::*> references = {{"ZORP_SIZE", &Variable::size},
                                                                        {"ZORP_BOUND", &Variable::bound}};

class Reader {
public:
    Reader(const std::string &path, Model &model)
        : path_(path), family_(family_of(path)), source_(contents(path)), tokens_(cut(source_, path)), model_(model)
    {
    }

    void read()
    {
        while (now().kind != Token::Kind::end) declaration();
    }

private:
    const Token &now() const { return tokens_[at_]; }
    Place place() const { return {path_, now().line}; }
    bool is(std::string_view text) const { return now().text == text; }

    std::string take()
    {
        if (now().kind == Token::Kind::end) throw Error(place(), "the file ends in the middle of a declaration");
        return std::string(tokens_[at_++].text);
    }
    bool take_if(std::string_view text)
    {
        if (!is(text)) return false;
        ++at_;
        return true;
    }
    void expect(std::string_view text)
    {
        if (!take_if(text)) fail("'" + std::string(text) + "'");
    }
    std::string expect(Token::Kind kind, const char *what)
    {
        if (now().kind != kind) fail(what);
        return take();
    }
    std::string word(const char *what = "a name") { return expect(Token::Kind::word, what); }
    [[noreturn]] void fail(const std::string &expected) const
    {
        const std::string found = now().kind == Token::Kind::end ? "the end of the file" : "'" + std::string(now().text) + "'";
        throw Error(place(), "expected " + expected + ", found " + found);
    }
    template <class Value>
    const Value *take_from(const std::map<std::string_view, Value> &table)
    {
        const auto found = table.find(now().text);
        if (found == table.end()) return nullptr;
        ++at_;
        return &found->second;
    }

    void declaration()
    {
        if (take_if("ZORP_BEGIN") || take_if("ZORP_END")) return;
        if (take_if("ZORP_PLAIN")) {
            plain_function();
        } else if (take_if("extern")) { // data have no layers
            while (!take_if(";")) take();
        } else if (take_if("ZORP_LOOKUPS")) {
            lookups();
        } else if (take_if("typedef")) {
            type_definition();
        } else if (take_if("enum")) {
            enumeration("enum ");
            expect(";");
        } else if (take_if("struct")) {
            record();
            expect(";");
        } else {
            model_.operations.push_back(operation());
        }
    }

    void type_definition()
    {
        std::string name;
        if (take_if("enum"))
            name = enumeration("");
        else if (take_if("struct"))
            name = record();
        else
            word("a type"); // another name for a type of the compiler's
        const std::string given = word();
        if (!name.empty() && given != name) throw Error(place(), "'" + name + "' gets the other name '" + given + "'");
        expect(";");
    }

    std::string enumeration(const std::string &before)
    {
        Enumeration enumeration{place(), family_, word(), {}, {}};
        enumeration.type = before + enumeration.name;
        expect("ZORP_INT32_ENUM");
        expect("{");
        do {
            Enumeration::Value value{word(), {}, {}};
            expect("=");
            if (take_if("-")) value.number = "-";
            value.number += expect(Token::Kind::number, "a number");
            value.description = "\"<no description for " + value.name + ">\"";
            if (take_if("ZORP_MEANS")) {
                expect("(");
                value.description = expect(Token::Kind::text, "a text");
                while (now().kind == Token::Kind::text) value.description += ' ' + take();
                expect(")");
            }
            enumeration.values.push_back(value);
        } while (take_if(",") && !is("}"));
        expect("}");
        model_.enumerations.push_back(enumeration);
        return enumeration.name;
    }

    // Two operations for each enumeration: they tell a value's name and its description.
    void lookups()
    {
        expect("(");
        const Enumeration *const enumeration = find(model_.enumerations, std::string(now().text));
        if (!enumeration) fail("the name of an enumeration");
        for (const char *what : {"name", "description"}) {
            Operation operation;
            operation.place = place();
            operation.family = family_;
            operation.name = "trpc_enum_" + enumeration->name + "_get_" + what;
            operation.returns = "char *";
            operation.body = Operation::Body::lookup;
            operation.lookup = what;
            Variable value;
            value.place = place();
            value.name = "enum_value";
            value.type = enumeration->name;
            value.declaration = value.prototype = enumeration->type + " enum_value";
            operation.parameters.push_back(value);
            model_.operations.push_back(operation);
        }
        take();
        expect(")");
        expect(";");
    }

    std::string record()
    {
        Record record{place(), family_, word(), {}, false};
        if (!take_if("{")) return record.name; // only announced
        while (!take_if("}")) {
            record.fields.push_back(variable());
            expect(";");
        }
        model_.records.push_back(record);
        return record.name;
    }

    // Only one whose body the frame supplies is of interest.
    void plain_function()
    {
        if (supplied_bodies.contains(now().text)) return model_.plain_functions.push_back(operation());
        while (!take_if(";")) take();
    }

    void body(Operation &operation)
    {
        if (const char *const *supplied = take_from(supplied_bodies)) {
            operation.supplied = *supplied;
            operation.body = Operation::Body::local; // unless it has a ticket
            while (const char *const *variant = take_from(variants)) operation.variants.insert(*variant);
        } else if (const Operation::Body *const body = take_from(bodies)) {
            operation.body = *body;
        } else {
            fail("a declaration");
        }
    }

    Operation operation()
    {
        Operation operation;
        operation.place = place();
        operation.family = family_;
        const bool physical = is("ZORP_PHYSICAL");
        body(operation);
        if (operation.body == Operation::Body::version) {
            expect("(");
            const std::string major = expect(Token::Kind::number, "a number");
            expect(",");
            model_.families.push_back({family_, major, expect(Token::Kind::number, "a number")});
            expect(")");
        }
        while (const char *const *mark = take_from(marks)) operation.marks.insert(*mark);
        if (take_if("ZORP_JOB")) {
            if (operation.body != Operation::Body::remote) throw Error(place(), "ZORP_JOB is for remote calls");
            expect("(");
            operation.job_step = word();
            expect(")");
        }

        operation.returns = word("a type");
        if (take_if("*")) operation.returns += " *";
        operation.name = word();
        if (physical) {
            operation.layer_prefix = "trpc_physical_";
            if (!operation.name.starts_with(operation.layer_prefix))
                throw Error(place(), "its name must begin with trpc_physical_");
            operation.name.erase(0, operation.layer_prefix.size());
        }
        expect("(");
        if (is("void") && tokens_[at_ + 1].text == ")")
            take();
        else
            do operation.parameters.push_back(variable());
            while (take_if(","));
        expect(")");
        expect(";");
        if (!operation.supplied.empty() && find(operation.parameters, "nbticket")) operation.body = Operation::Body::client;
        return operation;
    }

    Variable variable()
    {
        Variable variable;
        variable.place = place();
        for (;;) {
            if (const Way *way = take_from(ways)) {
                variable.way = *way;
            } else if (const auto *property = take_from(properties)) {
                variable.*(*property) = true;
            } else if (const auto *reference = take_from(references)) {
                expect("(");
                variable.*(*reference) = take();
                expect(")");
            } else {
                break;
            }
        }
        if (take_if("ZORP_TICKET")) {
            variable.way = Way::in_out;
            variable.type = "TessaryNBTicket";
            variable.stars = 1;
            variable.name = "nbticket";
            variable.declaration = variable.prototype = "TessaryNBTicket *nbticket";
        } else if (take_if("ZORP_ARRAY")) {
            variable.shape = Shape::array;
            array(variable);
        } else if (take_if("ZORP_NEW_ARRAY")) {
            variable.shape = Shape::new_array;
            variable.way = Way::out_new;
            array(variable);
        } else {
            plain(variable);
        }
        return variable;
    }

    // (char *, names, count)
    void array(Variable &variable)
    {
        expect("(");
        const std::string qualifier = take_if("const") ? "const " : "";
        std::string element = type(variable);
        variable.name = word();
        expect(",");
        variable.count = word();
        expect(")");
        if (variable.stars == 0) element += " ";
        const bool is_new = variable.shape == Shape::new_array;
        variable.declaration = element + (is_new ? "(*" + variable.name + ")[]" : variable.name + "[]");
        variable.prototype = qualifier + element + (is_new ? "**" : "*") + variable.name;
    }

    std::string type(Variable &variable)
    {
        const char *const begin = now().text.data();
        take_if("enum");
        variable.type = word("a type");
        while (take_if("*")) ++variable.stars;
        const std::string text(begin, tokens_[at_ - 1].text.end());
        expect(",");
        return text;
    }

    // The trace shows the declaration as it stands here, odd blanks included, but without a "const" before it.
    void plain(Variable &variable)
    {
        const std::string qualifier = take_if("const") ? "const " : "";
        const char *const begin = now().text.data();
        take_if("enum");
        variable.type = word("a type");
        while (take_if("*")) ++variable.stars;
        if (take_if("(")) {
            variable.function = true;
            take_if("MSWSTDCALL");
            expect("*");
            variable.name = word();
            expect(")");
            expect("(");
            while (!take_if(")")) take();
        } else {
            variable.name = word();
        }
        variable.declaration.assign(begin, now().text.data());
        if (variable.declaration.find('\n') != std::string::npos) fail("the end of the declaration on the same line");
        variable.prototype = qualifier + variable.declaration;
    }

    std::string path_;
    std::string family_;
    std::string source_;
    std::vector<Token> tokens_;
    std::size_t at_ = 0;
    Model &model_;
};

} // namespace

std::string contents(const std::string &path)
{
    std::ifstream file(path);
    if (!file) throw Error({path, 1}, "can't be read");
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

void read_header(const std::string &path, Model &model)
{
    const std::filesystem::path file(path);
    model.headers.push_back((file.parent_path().filename() / file.filename()).string());
    Reader(path, model).read();
}

} // namespace stubgen
