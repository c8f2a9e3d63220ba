// A small print server in memory, for tests and examples. It speaks the core's protocol on loopback, plain and with TLS,
// and answers the calls it has been taught. Tests read what arrived and bend single calls.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "values.h"

namespace printserver {

using zorpcore::Value;

class FeatureList;
class Service;
class Sessions;

// One call as it arrived.
struct Received {
    std::string name;
    std::string fingerprint; // "match", the interface's, or empty for a service call
    std::int32_t version = 0;
    std::int32_t major = 0;
    std::int32_t minor = 0;
    bool one_way = false;
    bool sealed = false;          // the whole request was enciphered
    std::vector<Value> arguments; // in wire order; a service call has its text, if any, as the only one
    int connection = 0;           // the server's number for it, from 1; also names its event channel
};

// What the client gets: the call's return code and, unless there is none, a reply.
struct Answer {
    std::int32_t code = 0;
    bool has_reply = true;
    std::vector<Value> values;
    bool complete = false; // outputs that aren't given are absent

    static Answer with(std::vector<Value> values) { return {0, true, std::move(values)}; }
    static Answer only(std::int32_t code) { return {code, false, {}}; }
    static Answer result(std::int32_t result) { return {0, true, {Value::of(result)}, true}; } // the operation's, without outputs
    // What a family's query_api_version gets.
    static Answer version(std::int32_t major, std::int32_t minor) { return with({Value::of(minor), Value::of(major)}); }
};

// How a test bends a call; what isn't set stays as it is.
struct Bend {
    std::optional<Answer> answer{};                                     // in place of the server's own
    bool not_offered = false;                                           // the server doesn't know the call
    std::chrono::milliseconds delay{0};                                 // before answering, with signs of life
    bool hold = false;                                                  // until release(), with signs of life
    bool silent = false;                                                // never answers, no sign of life
    std::size_t truncate = 0;                                           // leaves this many bytes off the reply's end
    std::optional<zorpcore::Bytes> raw_reply{};                         // these bytes in place of a well-formed reply
    enum class Cut { none, before_reply, after_reply } cut = Cut::none; // the work is done in either case
    int after = 0;                                                      // how many calls pass as they are before it begins
    int times = -1;                                                     // how many calls it holds for; -1: all
    std::optional<float> percent{};     // what the signs of life of a held or delayed call say, the first of them at once
    std::optional<Answer> after_work{}; // the work is done, but this is what the client gets
    bool restarts = false;              // restart() comes in place of the reply; the work is done
    bool wordless = false;              // a success is told without a reply, as some servers do after a write
};

class PrintServer {
public:
    struct Options {
        int port = 0;     // 0: any free one
        int tls_port = 0; // 0: any free one, -1: no TLS
        std::int32_t newest_version = 20;
        std::int32_t refuse = 0;                      // refuses every connection with this code
        bool fingerprints = true;                     // hands out the list
        std::chrono::milliseconds sign_of_life{2000}; // how often, while a call is worked on
        bool log = true;                              // keeps every call for log(); a server that runs for long shouldn't
        std::string address = "127.0.0.1";            // servers on different loopback addresses can have the same port
        std::int32_t first_session = 1;               // the number from which sessions are counted
        bool listens = true;                          // at once, and not only from start() on
    };

    PrintServer();
    explicit PrintServer(Options options);
    ~PrintServer(); // cuts every connection

    const std::string &address() const;
    int port() const;
    int tls_port() const;
    std::string certificate_file() const; // what a client must trust to use TLS; made for this server's address and localhost

    // Closes the ports and cuts every connection; start() returns to the same ports with everything the server knew.
    void stop();
    enum class Ports { both, plain, tls };
    void start(Ports ports = Ports::both);
    void restart();   // is back at once, with its jobs and files but without its sessions and connections
    void shut_down(); // for good, and waits until no call is at work any more

    // The server's own behaviour. Known from the start: the core's service calls, every family's version, and features. A quick
    // handler runs on the thread that reads the connection, so whatever may wait has to be slow. A handler may read its
    // arguments with at(): what it throws tells the client that its request is malformed.
    using Handler = std::function<Answer(const Received &)>;
    enum class Pace { quick, slow };
    void teach(const std::string &name, Handler handler, Pace pace = Pace::quick);

    // Two steps of a connection's set-up can be bent like calls: "hello", where the answer's code refuses the client, and
    // "status", the first status event.
    void bend(const std::string &name, Bend bend);
    // Asked about every call, one at a time and before the bends by name. It must not use the server. Empty: asks no more.
    using Chooser = std::function<std::optional<Bend>(const Received &)>;
    void bend_chosen(Chooser choose);
    void straighten(const std::string &name);
    void release(const std::string &name); // lets held calls go on, and later ones through
    // Changes what the list of fingerprints says of a call. Empty: the call isn't in it.
    void list_interface(const std::string &name, const std::string &fingerprint);

    std::vector<Received> log() const;
    std::vector<Received> log(const std::string &name) const;
    void forget(); // empties the log
    bool wait_for(const std::string &name, int calls = 1, std::chrono::milliseconds limit = std::chrono::seconds(20)) const;

    // To every connection that is interested in the class, or to the given one only. False when none is.
    bool push(std::int32_t code, std::int32_t sub_state, std::int32_t value, std::int32_t index,
              const std::string *data = nullptr, int connection = 0);
    std::vector<std::int32_t> interests() const; // each class once for every connection that is interested in it
    bool wait_for_interest(std::int32_t code, int connections = 1,
                           std::chrono::milliseconds limit = std::chrono::seconds(20)) const;
    void sleep(bool asleep);
    void cut_connections();
    int connections() const;

    // The services that every server has; WholeServer adds the others.
    Sessions &sessions();
    FeatureList &features();
    [[nodiscard]] std::unique_lock<std::recursive_mutex> lock_services() const;
    void add_samples(); // of every service
    struct Feature {
        std::string name;
        std::string value;
        std::string expiry_date; // empty: none
    };
    void set_features(std::vector<Feature> features);
    struct User {
        std::string name;
        std::string password; // empty: needs none
    };
    void set_users(std::vector<User> users); // they are all that there is then: no classes, no sessions

private:
    friend class Service; // enters itself
    std::vector<Service *> services_;

    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace printserver
