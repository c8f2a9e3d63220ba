// What a print server is made of. printserver.cpp is its outside; serving.cpp is what happens on its connections.
#pragma once

#include <condition_variable>
#include <map>

#include "accounts.h"
#include "certificate.h"
#include "client.h"
#include "feature_list.h"
#include "printserver.h"
#include "workers.h"

namespace printserver {

using ClientPointer = std::shared_ptr<Client>;

struct Lesson {
    PrintServer::Handler handler;
    PrintServer::Pace pace;
};

struct Bent {
    Bend bend;
    int passing; // calls before it begins
    int left;    // calls, below 0 for all
    bool released = false;
};

struct PrintServer::Impl {
    Impl(PrintServer &outside, const Options &given);

    void accept(Socket socket, SSL_CTX *tls);
    void serve(const ClientPointer &client);
    bool greet(const ClientPointer &client);
    void bring_up_event_channel(const ClientPointer &client);
    bool take(const ClientPointer &client, const Client::Frame &frame);
    bool take_call(const ClientPointer &client, const Client::Frame &frame);
    bool take_report(const Client &client, View payload);
    std::shared_ptr<const Bent> find_bent(std::string_view name);
    std::shared_ptr<const Bent> find_bent(const Received &call);
    void wait_as_bent(const Bent &bent, const Client &client);
    void give_signs_of_life();

    std::vector<ClientPointer> all_clients() const;
    std::vector<std::int32_t> interests() const;             // with the lock held
    bool push(const protocol::Event &event, int connection); // 0: to all
    void let_through(std::string_view name);                 // with the lock held
    Answer seal_events(const Received &call);
    Answer set_interest(const Received &call);
    Answer list_fingerprints() const;

    PrintServer &outside;
    const Options options;
    std::optional<Certificate> certificate;

    std::recursive_mutex services_mutex; // taken before the one below
    std::optional<Sessions> sessions;
    std::optional<Accounts> accounts;
    std::optional<FeatureList> features;

    mutable std::mutex mutex;               // for everything from here to the workers
    mutable std::condition_variable called; // or an interest has changed
    std::condition_variable changed;        // a bend was lifted, a connection is over, or the server ends
    std::map<std::string, std::shared_ptr<const Lesson>, std::less<>> lessons;
    std::map<std::string, std::shared_ptr<Bent>, std::less<>> bends;
    std::map<std::string, std::string, std::less<>> interfaces; // that the list of fingerprints gives differently
    Chooser chooser;
    std::vector<Received> log;
    std::map<int, ClientPointer> clients;
    int last_client = 0;
    bool asleep = false;
    bool ending = false;

    // These use all of the above, so they go first.
    Workers workers;
    Listener port;
    std::optional<Listener> tls_port;
};

} // namespace printserver
