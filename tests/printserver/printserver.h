// A small print server in memory, for tests and examples. It speaks the core's protocol on loopback, plain and with TLS,
// and answers the calls it has been taught. Tests read what arrived and bend single calls.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "values.h"

namespace printserver {

using zorpcore::Value;

// One call as it arrived.
struct Received {
    std::string name;
    std::string fingerprint; // "match", the interface's, or empty for a service call
    std::int32_t version = 0;
    std::int32_t major = 0;
    std::int32_t minor = 0;
    bool one_way = false;
    bool sealed = false;          // the whole request was enciphered
    std::vector<Value> arguments; // in wire order; a service call has its text as the only one
    int connection = 0;           // the server's number for it, from 1
};

// What the client gets: the call's return code and, unless there is none, a reply.
struct Answer {
    std::int32_t code = 0;
    bool has_reply = true;
    std::vector<Value> values;

    static Answer with(std::vector<Value> values) { return {0, true, std::move(values)}; }
    static Answer only(std::int32_t code) { return {code, false, {}}; }
};

// How a test bends a call; what isn't set stays as it is.
struct Bend {
    std::optional<Answer> answer;                // in place of the server's own
    bool not_offered = false;                    // the server doesn't know the call
    std::chrono::milliseconds delay{0};          // before answering, with signs of life
    bool hold = false;                           // until release()
    bool silent = false;                         // never answers, no sign of life
    std::size_t truncate = 0;                    // leaves this many bytes off the reply's end
    std::optional<zorpcore::Bytes> raw_reply;    // these bytes in place of a well-formed reply
    enum class Cut { none, before_reply, after_reply } cut = Cut::none;
    int times = -1; // how many calls it holds for; -1: all
};

class PrintServer {
public:
    struct Options {
        int port = 0;     // 0: any free one
        int tls_port = 0; // 0: any free one, -1: no TLS
        std::int32_t newest_version = 20;
        std::int32_t refuse = 0;      // refuses every connection with this code
        bool fingerprints = true;     // hands out the list
        bool status_event = true;     // says at once that the event channel is up
    };

    PrintServer();
    explicit PrintServer(Options options);
    ~PrintServer(); // cuts every connection

    int port() const;
    int tls_port() const;
    std::string certificate_file() const; // what a client must trust to use TLS; made for this server, for 127.0.0.1 and localhost

    using Handler = std::function<Answer(const Received &)>;
    void teach(const std::string &name, Handler handler); // the server's own behaviour; features are known from the start
    void bend(const std::string &name, Bend bend);
    void straighten(const std::string &name);
    void release(const std::string &name);                // lets held calls go on

    std::vector<Received> log() const;
    std::vector<Received> log(const std::string &name) const;
    void forget(); // empties the log
    bool wait_for(const std::string &name, int calls = 1, std::chrono::milliseconds limit = std::chrono::seconds(5)) const;

    // To every connection that is interested in the class. False when none is.
    bool push(std::int32_t code, std::int32_t sub_state, std::int32_t value, std::int32_t index, const std::string *data = nullptr);
    void sleep(bool asleep);
    void cut_connections();
    int connections() const;

    // State that the calls work on; each family's file adds its own.
    struct Feature {
        std::string name;
        std::string value;
        std::string expiry_date;
    };
    void set_features(std::vector<Feature> features);

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace printserver
