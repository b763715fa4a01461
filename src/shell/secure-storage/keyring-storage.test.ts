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

const keyFile = () => join(folder, "data", "secure-storage.key");

function keyring() {
  let stored: Uint8Array | null = null;
  return () => ({
    getSecret: () => stored,
    setSecret: (secret: Uint8Array) => {
      stored = secret;
    },
  });
}

function failing(code: string) {
  return () => {
    throw Object.assign(new Error(code), { code });
  };
}

describe("KeyringStorage", () => {
  it("opens the keyring only when it is used, and reads after a restart what it wrote before", () => {
    const openEntry = vi.fn(keyring());
    const first = new KeyringStorage(keyFile, openEntry);
    expect(openEntry).not.toHaveBeenCalled();
    const bytes = first.encrypt("gehëim 🔑");
    expect(Buffer.from(bytes).toString("latin1")).not.toContain("geh");
    expect(new KeyringStorage(keyFile, openEntry).decrypt(bytes)).toBe("gehëim 🔑");
  });

  it.each([
    ["changed", (bytes: Uint8Array) => bytes.with(-1, bytes.at(-1)! ^ 1)],
    ["cut off", (bytes: Uint8Array) => bytes.slice(0, 20)],
    ["empty", () => new Uint8Array()],
  ])("refuses bytes that are %s", (_, spoil) => {
    const storage = new KeyringStorage(keyFile, keyring());
    expect(() => storage.decrypt(spoil(new Uint8Array(storage.encrypt("text"))))).toThrow();
  });

  it("keeps a key beside the data only after consent, readable by the owner alone", () => {
    const storage = new KeyringStorage(keyFile, failing("PlatformFailure"));
    expect(storage.isAvailable()).toBe(false);
    expect(() => storage.encrypt("text")).toThrow();
    storage.usePlainText(true);
    const bytes = storage.encrypt("text");
    expect(storage.decrypt(bytes)).toBe("text");
    if (process.platform !== "win32") expect(statSync(keyFile()).mode & 0o777).toBe(0o600);
    const restarted = new KeyringStorage(keyFile, failing("PlatformFailure"));
    expect(() => restarted.decrypt(bytes)).toThrow("consent");
  });

  it("reads what was stored without a keyring once there is one, and stores no more that way", () => {
    const before = new KeyringStorage(keyFile, failing("PlatformFailure"));
    before.usePlainText(true);
    const bytes = before.encrypt("old");
    const openEntry = keyring();
    const storage = new KeyringStorage(keyFile, openEntry);
    expect(storage.decrypt(bytes)).toBe("old");
    const newer = storage.encrypt("new");
    rmSync(keyFile());
    expect(new KeyringStorage(keyFile, openEntry).decrypt(newer)).toBe("new");
  });

  it.runIf(process.platform === "linux")("offers plain text only where there is no keyring", () => {
    expect(new KeyringStorage(keyFile, failing("PlatformFailure")).backendName()).toBe("basic_text");
    expect(new KeyringStorage(keyFile, failing("NoStorageAccess")).backendName()).toBe("secret_service");
  });

  it("asks nobody again at once who has not unlocked the keyring", () => {
    vi.useFakeTimers({ toFake: ["performance"] });
    onTestFinished(() => void vi.useRealTimers());
    const openEntry = vi.fn<() => KeyringEntry>(failing("NoStorageAccess"));
    const storage = new KeyringStorage(keyFile, openEntry);
    expect([storage.isAvailable(), storage.backendName(), storage.isAvailable()]).toContain(false);
    expect(openEntry).toHaveBeenCalledTimes(1);
    vi.advanceTimersByTime(5_000);
    openEntry.mockImplementation(keyring());
    expect(storage.isAvailable()).toBe(true);
  });

  const hasKeyring = ["dbus-run-session", "gnome-keyring-daemon"].every(
    (program) => spawnSync(program, ["--version"]).status === 0,
  );
  it.runIf(hasKeyring)("works with the desktop's own keyring", () => {
    const script = `
      import { KeyringStorage } from ${JSON.stringify(new URL("./keyring-storage.ts", import.meta.url).href)};
      const storage = () => new KeyringStorage(() => "/nowhere");
      const bytes = storage().encrypt("kept");
      console.log(storage().isAvailable(), storage().backendName(), storage().decrypt(bytes));
    `;
    const session =
      'printf password | gnome-keyring-daemon --unlock --components=secrets >&2 && exec "$0" --input-type=module -e "$1"';
    const { stdout } = spawnSync("dbus-run-session", ["--", "sh", "-c", session, process.execPath, script], {
      encoding: "utf8",
      env: { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder },
    });
    expect(stdout).toBe("true secret_service kept\n");
  });
});
