import static com.kivo.fs.jni.RpcNative.*;
import static com.kivo.security.JNISecurity.*;

import com.kivo.fs.jni.RequestHolder;
import com.kivo.security.*;
import java.util.HexFormat;

/** Calls made and served, and tickets. Bytes come and go as hexadecimal digits. */
class Calls extends Checks {
  static final byte[] LOOPBACK = {127, 0, 0, 1};
  static final int SERVER_KEY = 1, PROGRAM = 600, WAITS = 1, DOES_NOT_WAIT = 2;
  static final RequestHolder last = new RequestHolder();

  /** Starts a server, secure if there is a key. Returns its port. */
  static int listen(String key, long ipStats, int ipStatsSize, long callStats) {
    SetClusterOption("standin", "secure", String.valueOf(!key.isEmpty()));
    if (!key.isEmpty()) equal(0, SetKeyInternal(SERVER_KEY, key.getBytes()));
    int port = initAndExportServer("java", 0, 0, "standin", new int[] {1, 599}, ipStats, ipStatsSize);
    equal(77, init(77, "standin"));
    registerProgramId(PROGRAM, 0);
    registerProgramId(PROGRAM, 3);
    initializeRpcQelt(callStats);
    return port;
  }

  /** Echoes or rejects so many calls, and tries to answer each a second time. */
  static void serve(int calls) {
    for (int i = 0; i < calls; i++) {
      long before = last.context;
      byte[] request = waitForRequest(last, 0);
      sendReply(last.binding, before, new byte[] {1});
      if (last.procedureId == WAITS) sendReply(last.binding, last.context, request);
      if (last.procedureId == DOES_NOT_WAIT) sendReplyAsync(last.binding, last.context, request, false);
      rejectCall(last.binding, last.context);
    }
    equal(PROGRAM, last.programId);
    equal(LOOPBACK, last.peerIp);
    copyRpcSlabInfo();
  }

  static String caller() {
    equal(last.credsArray == null, getTicketFromContext(last.binding) == null);
    return last.credsArray == null ? "" : HexFormat.of().formatHex(last.credsArray);
  }

  /** Whether the last call could act for others. Those that follow it on its binding may. */
  static boolean allowsImpersonation() {
    setAllowImpersonation(last.binding);
    return last.allowsImpersonation;
  }

  static void blacklist(int uid, boolean refused) {
    if (refused) BlacklistAndCloseConnections(new int[] {uid}, new long[] {System.currentTimeMillis() + 60_000}, false);
    else RemoveFromBlacklist(new int[] {uid});
  }

  static void callsItself(int port) throws InterruptedException {
    Thread server = new Thread(() -> serve(2));
    server.start();
    long self = createBindingFor(LOOPBACK, port, "standin", SERVER_KEY);
    for (int procedure : new int[] {WAITS, DOES_NOT_WAIT}) {
      equal(new byte[] {4, 2}, sendRequest(self, PROGRAM, procedure, new byte[] {4, 2}));
    }
    server.join();
  }

  /** The peer echoes procedure 1, has an empty reply to 2, and knows no other. */
  static void callsPeer(int port) {
    equal(0, createBindingFor(LOOPBACK, port, "plain", SERVER_KEY));  // nothing runs yet
    SetClusterOption("plain", "secure", "false");
    check(init(0, "plain") > 0);
    long peer = createBindingForIps(new byte[][] {LOOPBACK}, port, "plain", SERVER_KEY);
    equal(peer, createBindingFor2(LOOPBACK, port, "plain", SERVER_KEY, 0));
    equal(0x7f000001L << 32 | port, getIpPortFromBinding(peer));
    byte[] large = new byte[100_000];
    GenerateRandomBlock(large);
    equal(large, sendRequest(peer, PROGRAM, 1, large));
    equal(null, sendRequest(peer, PROGRAM, 2, new byte[0]));
    equal(null, sendRequest(peer, PROGRAM, 3, large));
    closeBinding(peer);
    doNotTimeout(peer);
    equal(large, sendRequest(peer, PROGRAM, 1, large));

    long announcing = createBindingForIpsWithSrcPort(new byte[][] {LOOPBACK}, port, 4321, "plain", SERVER_KEY);
    equal(large, sendRequest(announcing, PROGRAM, 1, large));

    equal(0, createBindingFor(LOOPBACK, port, "plain", 5));
    equal(0, createBindingFor(new byte[5], port, "plain", SERVER_KEY));
    equal(0, createBindingOnServerFor(LOOPBACK, port, "plain", SERVER_KEY, 4));
    equal(0, createBindingForIps(new byte[][] {LOOPBACK, {}}, port, "plain", SERVER_KEY));
    long locked = createBindingFor(LOOPBACK, 1, "locked", SERVER_KEY);
    equal("You do not have a ticket to communicate with 127.0.0.1:1. Retry after obtaining a new "
        + "ticket using kivologin", thrown(KivoSecurityException.class, () -> sendRequest(locked, 1, 1, large)));
  }

  static byte[] ticket(byte[][] addresses, MutableErr e) {
    return GenerateTicketAndKeyInternal(SERVER_KEY, "maker", 1234, new int[] {5, 6}, null,
        System.currentTimeMillis() / 1000 + 3600, 7200, false, true, false, false, addresses, null, null, false, 0, e);
  }

  /** From now on the process is user 1234, who may act for others. */
  static void makesItsOwnTicket(String key) {
    equal(0, SetKeyInternal(SERVER_KEY, key.getBytes()));
    byte[] ticket = CloneAndGenerateTicket(SERVER_KEY, ticket(null, null), System.currentTimeMillis() / 1000 + 600, 0, false, null);
    check(ticket != null);
    equal(0, SetTicketAndKeyInternal(SERVER_KEY, "standin", ticket = ticket(null, null)));
    equal(ticket, GetTicketAndKeyForClusterInternal(SERVER_KEY, "standin", null));
  }

  /** Loads a ticket file. Returns a ticket for this host alone, renewed with the group 9. */
  static String renewed(String key, String file) {
    equal(file, GetUserTicketAndKeyFileLocation());
    check(SetTicketAndKeyFileInternal(file + ".none") != 0);
    equal(0, SetTicketAndKeyFileInternal(file));
    check(GetTicketAndKeyForClusterInternal(SERVER_KEY, "standin", null) != null);
    equal(0, SetKeyInternal(SERVER_KEY, key.getBytes()));
    long expiry = System.currentTimeMillis() / 1000 + 5000;
    return HexFormat.of().formatHex(
        RenewTicketAndKeyInternal(SERVER_KEY, ticket(new byte[][] {LOOPBACK}, null), new int[] {9}, expiry, null));
  }

  /** Empty for a ticket that is refused. */
  static String decrypted(String ticket, int clientIp) {
    byte[] clear = DecryptTicketInternal2(HexFormat.of().parseHex(ticket), null, clientIp);
    return clear == null ? "" : HexFormat.of().formatHex(clear);
  }

  static String encrypt(String key, String text) {
    return HexFormat.of().formatHex(Encrypt(key.getBytes(), text.getBytes(), null));
  }

  static void fails(int code, java.util.function.Function<MutableErr, byte[]> call) {
    MutableErr e = new MutableErr();
    equal(null, call.apply(e));
    equal(code, e.value);
  }

  static void security() {
    Class<IllegalArgumentException> wrong = IllegalArgumentException.class;
    equal("JNISecurity_GetDivaHttpsPort: called before Parsing Done", thrown(wrong, () -> GetDivaHttpsPort("c")));
    equal(0, SetClusterOption("c", "kerberosEnable", "true"));
    check(IsKerberosEnabled("c") && IsSecurityEnabled("c") && !IsReplayDetectionDisabled("c"));
    equal("7443", GetClusterOption("c", "divaHttpsPort"));
    equal(null, GetClusterOption("c", "colour"));
    equal("JNISecurity_IsSecurityEnabled: NULL cluster name argument", thrown(wrong, () -> IsSecurityEnabled(null)));
    thrown(wrong, () -> BlacklistAndCloseConnections(new int[2], new long[1], false));
    thrown(wrong, () -> PopulateServerKeyAndTicket(new long[0], "c"));

    byte[] key = new byte[32], ten = "0123456789".getBytes();
    GenerateRandomBlock(key);
    byte[] sealed = Encrypt(key, ten, null), encoded = EncodeDataForWritingToKeyFile(ten, null);
    equal(new int[] {42, 56, 0}, new int[] {sealed.length, encoded.length, Encrypt(key, new byte[0], null).length});
    equal(ten, Decrypt(key, sealed, null));
    equal(ten, DecodeDataFromKeyFile(encoded, null));
    check(HexFormat.of().formatHex(GetHash(0, new byte[0])).startsWith("e3b0c44298fc1c14"));
    sealed[20]++;
    fails(5, e -> Decrypt(key, sealed, e));
    fails(22, e -> Decrypt(key, ten, e));
    fails(22, e -> Encrypt(null, ten, e));
    fails(5, e -> GetKeyFromHSMInternal(false, e));
    fails(2, e -> ticket(null, e));
    equal(22, SetKeyInternal(4, key));
    equal(0, SetKeyInternal(SERVER_KEY, key));
    equal(key, GetKeyInternal(SERVER_KEY, null));
    fails(22, e -> ticket(new byte[][] {new byte[5]}, e));
    fails(74, e -> RenewTicketAndKeyInternal(SERVER_KEY, ten, null, 0, e));
    fails(22, e -> DecryptTicketInternal(null, e));
    fails(22, e -> GenerateTicketAndKeyUsingServerKeyInternal(9, key, null, 1, null, 0, 0, false, 0, e));
  }
}
