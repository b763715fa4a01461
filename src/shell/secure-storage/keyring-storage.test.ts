/*
 * Tests how text is encrypted with a key from the keyring or from a file beside the data. Most
 * tests pass in a replacement for the keyring's entry, either one in memory or one that fails with
 * a given code, and make a second `KeyringStorage` to imitate a restart. The last test runs
 * against a real keyring daemon in a session of its own.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type KeyringEntry, KeyringStorage } from "./keyring-storage.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kestrune-secure-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The `data` folder doesn't exist at first, so writing the key has to create it.
 */
const keyFile = () => join(folder, "data", "secure-storage.key");

/**
 * The secret belongs to the returned function, not to the entries it makes. Storages that share
 * this function therefore share a key, as two starts of the application would.
 */
function keyring() {
  let stored: Uint8Array | null = null;
  return () => ({
    getSecret: async () => stored,
    setSecret: async (secret: Uint8Array) => {
      stored = secret;
    },
  });
}

/**
 * The code decides how the failure is read: `NoStorageAccess` means locked, and other codes mean
 * that there is no usable keyring.
 */
function failing(code: string) {
  return () => {
    throw Object.assign(new Error(code), { code });
  };
}

async function open(openEntry: () => KeyringEntry): Promise<KeyringStorage> {
  const storage = new KeyringStorage(keyFile, openEntry);
  await storage.open();
  return storage;
}

describe("KeyringStorage", () => {
  it("opens the keyring only when it is told to, and reads after a restart what it wrote before", async () => {
    const openEntry = vi.fn(keyring());
    const first = new KeyringStorage(keyFile, openEntry);
    expect([first.isAvailable(), openEntry.mock.calls.length]).toEqual([false, 0]);
    expect(() => first.encrypt("text")).toThrow("has not been fetched");
    await first.open();
    const bytes = first.encrypt("gehëim 🔑");
    // The text starts with plain ASCII letters, which would show up here if it were stored
    // unencrypted.
    expect(Buffer.from(bytes).toString("latin1")).not.toContain("geh");
    expect((await open(openEntry)).decrypt(bytes)).toBe("gehëim 🔑");
  });

  it("asks one question for all who need the key", async () => {
    const answer = Promise.withResolvers<Uint8Array>();
    // The secret stays pending until the test resolves it, so both calls of `open` overlap and the
    // second must join the first.
    const openEntry = vi.fn(() => ({ getSecret: () => answer.promise, setSecret: async () => {} }));
    const storage = new KeyringStorage(keyFile, openEntry);
    const all = Promise.all([storage.open(), storage.open()]);
    expect(storage.isAvailable()).toBe(false);
    answer.resolve(new Uint8Array(32));
    await all;
    expect([storage.isAvailable(), openEntry.mock.calls.length]).toEqual([true, 1]);
  });

  // The bytes are 1 for the key's source, 12 for the nonce, 16 for the tag and then the text. Cut
  // to 20, only 7 bytes of the tag remain, which is refused by length; a changed last bit is
  // refused by the tag.
  it.each([
    ["changed", (bytes: Uint8Array) => bytes.with(-1, bytes.at(-1)! ^ 1)],
    ["cut off", (bytes: Uint8Array) => bytes.slice(0, 20)],
    ["empty", () => new Uint8Array()],
  ])("refuses bytes that are %s", async (_, spoil) => {
    const storage = await open(keyring());
    expect(() => storage.decrypt(spoil(new Uint8Array(storage.encrypt("text"))))).toThrow();
  });

  it("keeps a key beside the data only after consent, readable by the owner alone", async () => {
    const storage = await open(failing("PlatformFailure"));
    expect(storage.isAvailable()).toBe(false);
    // Without consent the keyring is still the chosen source, and its key was never fetched.
    expect(() => storage.encrypt("text")).toThrow();
    storage.usePlainText(true);
    const bytes = storage.encrypt("text");
    expect(storage.decrypt(bytes)).toBe("text");
    if (process.platform !== "win32") expect(statSync(keyFile()).mode & 0o777).toBe(0o600);
    // Consent lives only in the object, so after a restart the file alone isn't enough to decrypt.
    const restarted = await open(failing("PlatformFailure"));
    expect(() => restarted.decrypt(bytes)).toThrow("consent");
  });

  it("reads what was stored without a keyring once there is one, and stores no more that way", async () => {
    const before = await open(failing("PlatformFailure"));
    before.usePlainText(true);
    const bytes = before.encrypt("old");
    const openEntry = keyring();
    const storage = await open(openEntry);
    // The first byte names the file as the source, and an available keyring permits reading it
    // without consent.
    expect(storage.decrypt(bytes)).toBe("old");
    const newer = storage.encrypt("new");
    // With the file gone, the newer text can only be read with the keyring's key.
    rmSync(keyFile());
    expect((await open(openEntry)).decrypt(newer)).toBe("new");
  });

  it.runIf(process.platform === "linux")("offers plain text only where there is no keyring", async () => {
    expect((await open(failing("PlatformFailure"))).backendName()).toBe("basic_text");
    expect((await open(failing("NoStorageAccess"))).backendName()).toBe("secret_service");
  });

  it("asks nobody again at once who has not unlocked the keyring", async () => {
    // Only `performance` is faked, because the refusal's age is measured with it; promises go on
    // as usual.
    vi.useFakeTimers({ toFake: ["performance"] });
    onTestFinished(() => void vi.useRealTimers());
    const openEntry = vi.fn<() => KeyringEntry>(failing("NoStorageAccess"));
    const storage = await open(openEntry);
    await storage.open();
    expect(openEntry).toHaveBeenCalledTimes(1);
    // 5,000 ms is beyond the 2,000 ms for which a refusal holds, so the next `open` asks again.
    vi.advanceTimersByTime(5_000);
    openEntry.mockImplementation(keyring());
    await storage.open();
    expect(storage.isAvailable()).toBe(true);
  });

  // A program that isn't installed gives the status null, and the test is then skipped.
  const hasKeyring = ["dbus-run-session", "gnome-keyring-daemon"].every(
    (program) => spawnSync(program, ["--version"]).status === 0,
  );
  it.runIf(hasKeyring)("works with the desktop's own keyring, and knows when that is locked", () => {
    // The first storage finds no entry and creates one, so the second can open silently and
    // decrypt what the first encrypted. Once the collection is locked, a third must say no. The
    // key file's path is never used, as nobody consents to plain text.
    const script = `
      import { execFileSync } from "node:child_process";
      import { KeyringStorage } from ${JSON.stringify(new URL("./keyring-storage.ts", import.meta.url).href)};
      const storage = new KeyringStorage(() => "/nowhere");
      const wasKnown = await storage.opensSilently();
      await storage.open();
      const later = new KeyringStorage(() => "/nowhere");
      const isKnown = await later.opensSilently();
      await later.open();
      console.log(wasKnown, isKnown, later.backendName(), later.decrypt(storage.encrypt("kept")));
      const keyrings = "/org/freedesktop/secrets";
      execFileSync("dbus-send", ["--print-reply", "--dest=org.freedesktop.secrets", keyrings,
        "org.freedesktop.Secret.Service.Lock", "array:objpath:" + keyrings + "/collection/login"]);
      console.log(await new KeyringStorage(() => "/nowhere").opensSilently());
    `;
    // The shell gets the runtime as `$0` and the script as `$1`, so the script needs no quoting.
    // The daemon's own output goes to standard error, to keep it out of the compared text.
    const session =
      'printf password | gnome-keyring-daemon --unlock --components=secrets >&2 && exec "$0" --input-type=module -e "$1"';
    // Home and runtime folder point into the temporary folder, which keeps the daemon's files away
    // from the user's own keyring.
    const { stdout } = spawnSync("dbus-run-session", ["--", "sh", "-c", session, process.execPath, script], {
      encoding: "utf8",
      env: { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder },
    });
    expect(stdout).toBe("false true secret_service kept\nfalse\n");
  });
});
