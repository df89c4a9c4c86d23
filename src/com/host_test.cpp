// The module as a host meets it: loaded at run time and known by its public headers only.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "pixora/engine.h"
#include "pixora/selection_tool.h"
#include "platform/module.h"

namespace pixora {
namespace {

// This class ID and interface ID must belong to nothing in the module, because the refusal tests
// rely on no match being found.
const GUID kUnknownID{1, 2, 3, {4}};

// A test starts with one factory reference and must give back every object it creates, because
// TearDown expects the module to be free once the factory goes.
class HostTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_NE(m_Module, nullptr);
        ASSERT_EQ(m_pfnGetClassObject(CLSID_Pixora, IID_IClassFactory, reinterpret_cast<void**>(&m_pFactory)),
                  S_OK);
    }

    void TearDown() override {
        // TearDown runs even when an assertion ended SetUp early, and then there may be no factory
        // to release.
        if (!m_pFactory) return;
        // The factory alone must keep the module in use, so the answer changes from S_FALSE to
        // S_OK with its last reference.
        EXPECT_EQ(m_pfnCanUnloadNow(), S_FALSE);
        EXPECT_EQ(m_pFactory->Release(), 0u);
        EXPECT_EQ(m_pfnCanUnloadNow(), S_OK) << "something is still alive";
    }

    template <class Interface>
    Interface* Create(const GUID& riid, IUnknown* pOuter = nullptr) {
        // The result goes through a void pointer, so Interface must match the layout of what riid
        // names; the compiler cannot check it. A refusal is recorded and answers null.
        void* pObject = nullptr;
        EXPECT_EQ(m_pFactory->CreateInstance(pOuter, riid, &pObject), S_OK);
        return static_cast<Interface*>(pObject);
    }

    template <class Interface>
    static Interface* Query(IUnknown* pObject, const GUID& riid) {
        void* pResult = nullptr;
        EXPECT_EQ(pObject->QueryInterface(riid, &pResult), S_OK);
        return static_cast<Interface*>(pResult);
    }

    // Members are initialized in the order of declaration, so the module has to stand before the
    // entries that are looked up in it.
    const platform::Module m_Module = platform::LoadModule(platform::g_ModuleDirectory + "libpixora.so");
    decltype(&DllGetClassObject) m_pfnGetClassObject =
        platform::FindEntry<decltype(DllGetClassObject)>(m_Module, "DllGetClassObject");
    decltype(&DllCanUnloadNow) m_pfnCanUnloadNow =
        platform::FindEntry<decltype(DllCanUnloadNow)>(m_Module, "DllCanUnloadNow");
    IClassFactory* m_pFactory = nullptr;
};

TEST_F(HostTest, EveryInterfaceLeadsToTheOthers) {
    for (const GUID& riid : {IID_IPixora, IID_IPixora2}) {
        // Both IDs are read as IPixora2, which needs the older ID to answer a pointer to the same
        // interface.
        IPixora2* const pPixora = Create<IPixora2>(riid);
        ISelectionTool* const pSelection = Query<ISelectionTool>(pPixora, IID_ISelectionTool);
        IPixora2* const pAgain = Query<IPixora2>(pSelection, IID_IPixora);
        // COM identity: asking any interface of an object for IUnknown has to give the same
        // pointer.
        IUnknown* const pIdentity = Query<IUnknown>(pPixora, IID_IUnknown);
        IUnknown* const pSameIdentity = Query<IUnknown>(pSelection, IID_IUnknown);
        EXPECT_EQ(pAgain, pPixora);
        EXPECT_EQ(pSameIdentity, pIdentity);

        pAgain->Release();
        pIdentity->Release();
        pSameIdentity->Release();
        // The creation and four queries make five references. Three are released above, so this
        // release leaves 1 and the next one 0.
        EXPECT_EQ(pSelection->Release(), 1u) << "the references of all interfaces count together";
        EXPECT_EQ(pPixora->Release(), 0u);
    }
}

TEST_F(HostTest, AnEditComesBackAsItWasSent) {
    IPixora2* const pPixora = Create<IPixora2>(IID_IPixora);
    TrTaskInfo sent, received;
    sent.eTaskID = TASK_TONE;
    sent.toneSetting.nBrightness = -20;
    sent.toneSetting.nBlackPoint = 3;
    EXPECT_EQ(pPixora->PushTask(&sent), S_OK);
    EXPECT_EQ(pPixora->PopTask(&received), S_OK);
    EXPECT_EQ(received.eTaskID, TASK_TONE);
    // The test never sets a version, so this one comes from the default of the structure or from
    // the engine.
    EXPECT_EQ(received.eEffectVersion, EFFECT_VERSION_8);
    EXPECT_EQ(received.toneSetting.nBrightness, -20);
    EXPECT_EQ(received.toneSetting.nBlackPoint, 3);
    EXPECT_EQ(pPixora->Release(), 0u);
}

TEST_F(HostTest, RefusalsLeaveNothingBehind) {
    // The pointer starts as something other than null, so that the null check after each refusal
    // proves the call cleared it.
    void* pObject = this;
    EXPECT_EQ(m_pfnGetClassObject(CLSID_Pixora, IID_IPixora2, &pObject), E_NOINTERFACE);
    EXPECT_EQ(pObject, nullptr);
    pObject = this;
    // The interface ID is a valid one here, so the refusal comes from the search for the class.
    EXPECT_EQ(m_pfnGetClassObject(kUnknownID, IID_IClassFactory, &pObject), CLASS_E_CLASSNOTAVAILABLE);
    EXPECT_EQ(pObject, nullptr);
    EXPECT_EQ(m_pfnGetClassObject(CLSID_Pixora, IID_IClassFactory, nullptr), E_POINTER);

    pObject = this;
    EXPECT_EQ(m_pFactory->CreateInstance(nullptr, kUnknownID, &pObject), E_NOINTERFACE);
    EXPECT_EQ(pObject, nullptr);
    pObject = this;
    // An outer object may ask only for IUnknown at creation. The factory serves as an outer object
    // merely because it is an IUnknown at hand.
    EXPECT_EQ(m_pFactory->CreateInstance(m_pFactory, IID_IPixora2, &pObject), E_NOINTERFACE);
    EXPECT_EQ(pObject, nullptr);
    EXPECT_EQ(m_pFactory->CreateInstance(nullptr, IID_IPixora2, nullptr), E_POINTER);
    pObject = this;
    EXPECT_EQ(m_pFactory->QueryInterface(kUnknownID, &pObject), E_NOINTERFACE);
    EXPECT_EQ(pObject, nullptr);
    EXPECT_EQ(m_pFactory->QueryInterface(IID_IUnknown, nullptr), E_POINTER);
}

TEST_F(HostTest, ALockKeepsTheModuleLoaded) {
    m_pFactory->LockServer(1);
    // With the factory gone, only the lock can account for S_FALSE.
    EXPECT_EQ(m_pFactory->Release(), 0u);
    EXPECT_EQ(m_pfnCanUnloadNow(), S_FALSE);
    // The old pointer is dead, so a second factory is fetched for TearDown. It also undoes the
    // lock of the first, which shows that locks count for the module and not for one factory.
    SetUp();
    m_pFactory->LockServer(0);
}

// An object that makes the engine a part of itself.
class OuterObject final : public IUnknown {
public:
    HRESULT QueryInterface(const GUID& riid, void** ppv) override {
        // Only the identity is answered here. Other interfaces come from the inner object, yet
        // their references are counted in this one.
        if (riid != IID_IUnknown) return m_pInner->QueryInterface(riid, ppv);
        *ppv = this;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++m_nRefs; }
    // Reaching 0 destroys nothing, since the object lives on the stack of the test.
    uint32_t Release() override { return --m_nRefs; }

    // The inner object's own IUnknown, which does not delegate to the outer one. This reference is
    // released separately at the end.
    IUnknown* m_pInner = nullptr;
    uint32_t m_nRefs = 1;
};

TEST_F(HostTest, AnAggregatedEngineCountsInTheOuterObject) {
    OuterObject outer;
    outer.m_pInner = Create<IUnknown>(IID_IUnknown, &outer);
    // The new engine must not hold a reference to its outer object, or the two would keep each
    // other alive.
    EXPECT_EQ(outer.m_nRefs, 1u);

    IPixora2* const pPixora = Query<IPixora2>(&outer, IID_IPixora2);
    EXPECT_EQ(outer.m_nRefs, 2u);
    EXPECT_EQ(pPixora->AddRef(), 3u);
    EXPECT_EQ(pPixora->Release(), 2u);
    // The query answers the outer object and adds a reference, 2 to 3. The two releases below
    // return that one and the one of pPixora, which leaves 1.
    EXPECT_EQ(Query<IUnknown>(pPixora, IID_IUnknown), &outer);
    outer.Release();
    pPixora->Release();

    EXPECT_EQ(outer.m_nRefs, 1u);
    EXPECT_EQ(outer.m_pInner->Release(), 0u);
}

TEST_F(HostTest, ThreadsCreateAndReleaseEnginesAtOnce) {
    // The reference held here keeps the shared engine alive while the threads raise and lower its
    // count.
    IPixora2* const pShared = Create<IPixora2>(IID_IPixora2);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (int n = 0; n < 50; ++n) {
                Query<ISelectionTool>(pShared, IID_ISelectionTool)->Release();
                // Eight threads with 50 rounds each make 400 engines, and each must see its own
                // count reach 0.
                EXPECT_EQ(Create<IPixora2>(IID_IPixora2)->Release(), 0u);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // A lost or doubled count in any of the 400 queries would show here, after all threads have
    // ended.
    EXPECT_EQ(pShared->Release(), 0u);
}

// Blank lines separate the keys of the store and mean nothing.
std::string ReadLines(const std::filesystem::path& path) {
    std::ifstream file(path);
    std::string content;
    for (std::string line; std::getline(file, line);) {
        // A newline is added even if the last line of the file has none, so that this makes no
        // difference to the comparison.
        if (!line.empty()) content += line + '\n';
    }
    return content;
}

TEST_F(HostTest, RegistrationTouchesOnlyItsOwnLines) {
    const std::string others =
        "Windows Registry Editor Version 5.00\n"
        "; kept by hand\n"
        "[HKEY_CLASSES_ROOT\\CLSID\\{00000000-1111-2222-3333-444444444444}]\n"
        "@=\"Another\"\n";
    // The order is that of the writes in RegisterServer: the name, the module path, the threading
    // model.
    const std::string own =
        "[HKEY_CLASSES_ROOT\\CLSID\\{241BC670-E7F9-405D-A2DA-7C2F9E2A7491}]\n"
        "@=\"Morvane Pixora\"\n"
        "[HKEY_CLASSES_ROOT\\CLSID\\{241BC670-E7F9-405D-A2DA-7C2F9E2A7491}\\InprocServer32]\n"
        "@=\"" +
        platform::g_ModuleDirectory + "libpixora.so\"\n\"ThreadingModel\"=\"Both\"\n";

    // The process ID keeps test runs at the same time out of each other's folder.
    const auto folder =
        std::filesystem::temp_directory_path() / ("pixora_host_test." + std::to_string(getpid()));
    const auto store = folder / "registry.reg";
    std::filesystem::create_directories(folder);
    // The temporary stream closes at the end of the statement, so the text is in the file before
    // the module reads it.
    std::ofstream(store) << others;
    setenv("PIXORA_REGISTRY", store.c_str(), 1);

    for (const auto& [entry, expected] :
         {std::pair("DllRegisterServer", others + own), std::pair("DllUnregisterServer", others)}) {
        // Both entries have the same signature, so one type serves for the two lookups.
        const auto pfnEntry = platform::FindEntry<decltype(DllRegisterServer)>(m_Module, entry);
        // The second call has to succeed and change nothing: no doubled lines, and no error for a
        // key that is already gone.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(pfnEntry(), S_OK);
            EXPECT_EQ(ReadLines(store), expected);
        }
    }
    unsetenv("PIXORA_REGISTRY");
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace pixora
