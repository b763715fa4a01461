/*
 * Checks which paths are refused for writing and deleting, under which rule's name, and that
 * reading stays free. The guard takes its rules and spellings from `process.platform`, so each
 * test loads it for a pretended platform. The real platform is put back after each test.
 */
import { homedir } from "node:os";
import { dirname } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

async function guardOn(platform: NodeJS.Platform) {
  // The module keeps its ordered rules once built, so a second platform needs a fresh copy of it.
  vi.resetModules();
  vi.spyOn(process, "platform", "get").mockReturnValue(platform);
  return (await import("./path-blacklist.ts")).PathBlacklist;
}

const own = Object.getOwnPropertyDescriptor(process, "platform")!;
beforeEach(() => {
  // Spying on "get" needs a property with a getter, so one that returns the real value is put in
  // place first.
  Object.defineProperty(process, "platform", { get: () => own.value, configurable: true });
});
afterEach(() => {
  vi.restoreAllMocks();
  Object.defineProperty(process, "platform", own);
});

// The first matching rule gives the name, and a platform's own rules come first: "/etc/.ssh/x" is
// refused as "/etc" on Linux, but as "/.ssh" on macOS, where the common rules precede those of
// Linux.
describe("PathBlacklist", () => {
  it.each([
    ["darwin", "/System/Library/x", "/System"],
    ["darwin", "/etc/.ssh/x", "/.ssh"],
    ["linux", "/etc/.ssh/x", "/etc"],
    ["linux", "/ETC/hosts", "/etc"],
    ["linux", "/tmp/../etc", "/etc"],
    ["linux", "/home/u/.SSH", "/.ssh"],
    ["linux", "c:\\windows\\System32\\drivers", "C:\\Windows"],
    ["linux", "C:/Program Files (x86)/App", "C:\\Program Files (x86)"],
    ["win32", "C:\\..\\Windows\\x", "C:\\Windows"],
    ["win32", "/Windows/x", "C:\\Windows"],
    ["win32", "\\\\?\\C:\\Windows\\x", "C:\\Windows"],
    ["win32", "\\\\localhost\\C$\\Windows", "C:\\Windows"],
    ["win32", "C:\\Windows. \\x", "C:\\Windows"],
    ["win32", "C:\\Users\\u\\.ssh::$INDEX_ALLOCATION\\id", "/.ssh"],
  ] as const)("on %s refuses to change %s and names %s", async (platform, path, entry) => {
    const { validate } = await guardOn(platform);
    // A Windows path without a drive, such as "/Windows/x", takes its drive from the working
    // folder.
    vi.spyOn(process, "cwd").mockReturnValue(platform === "win32" ? "C:\\app" : "/app");
    for (const operation of ["write", "delete"] as const) {
      const message = `SECURITY VIOLATION: ${operation} operation blocked on critical system path: ${entry}`;
      expect(() => validate(path, operation)).toThrow(expect.objectContaining({ message, path, operation }));
    }
    validate(path, "read");
  });

  // Near misses: a longer name is not the closed one, and "/AppData/Roaming" is closed only at the
  // root, unlike "/.ssh".
  it.each([
    "/etcetera/x",
    "/usr/local/bin/x",
    "/home/u/.sshkeys/x",
    "/home/u/.config/kestrune",
    "/Users/u/Library/Application Support/kestrune",
    "C:\\Users\\u\\AppData\\Roaming\\kestrune",
  ])("lets %s be changed and deleted", async (path) => {
    for (const platform of ["linux", "darwin", "win32"] as const) {
      const { validate } = await guardOn(platform);
      validate(path, "write");
      validate(path, "delete");
    }
  });

  it("lets no folder be deleted that holds a closed one or the home folder", async () => {
    const { validate } = await guardOn("linux");
    for (const path of ["/", "/usr", "/usr/", "C:\\", "/Library", homedir(), dirname(homedir())]) {
      expect(() => validate(path, "delete"), path).toThrow("delete operation blocked");
    }
    // Holding a closed folder matters only for deletion, so writing beside "/usr/bin" is allowed.
    validate("/usr/x", "write");
    validate(homedir(), "write");
  });

  it("has each rule once, those of its own platform first", async () => {
    const { compilePatterns } = await guardOn("win32");
    // The lists hold 4, 4, 7 and 8 entries, and four of them stand in both the macOS and the Linux
    // list: 23 - 4 = 19.
    expect(compilePatterns()).toHaveLength(19);
    expect(compilePatterns()[0]).toEqual({ entry: "C:\\Windows", prepared: "C:/Windows" });
    expect(compilePatterns()).toBe(compilePatterns());
  });
});
