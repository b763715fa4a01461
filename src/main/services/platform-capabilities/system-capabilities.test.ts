/*
 * Checks the probing of disk access and imports against a temporary home folder. Each test gets an
 * empty home and a newly loaded module, chooses the platform and creates the files it needs.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "kestrune-home-"));
  // The module computes its paths once on loading, so a cached copy would still point to the
  // previous test's home.
  vi.resetModules();
  vi.stubEnv("HOME", home);
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/** The home folder is read as the module loads. */
async function capabilitiesOn(platform: NodeJS.Platform) {
  vi.spyOn(process, "platform", "get").mockReturnValue(platform);
  const { SystemCapabilities } = await import("./system-capabilities.ts");
  return SystemCapabilities.getCapabilities();
}

/**
 * Takes a path relative to the temporary home. An empty file is enough, because the probe only
 * opens it and reads nothing.
 */
function addFile(path: string): void {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), "");
}

const MESSAGES = "Library/Messages/chat.db";
const NOTES = "Library/Group Containers/group.com.apple.notes/NoteStore.sqlite";

describe("SystemCapabilities", () => {
  it.each([
    ["linux", false],
    ["win32", true],
  ] as const)("has no disk access to ask for on %s", async (platform, iphoneBackup) => {
    // Full disk access counts as available outside macOS, yet the Messages and Notes imports stay
    // off because they also require macOS.
    expect(await capabilitiesOn(platform)).toMatchObject({
      fullDiskAccess: { available: true, reason: "not-macos" },
      imports: { imessage: false, appleNotes: false, iphoneBackup },
    });
  });

  it("probes the databases of Messages and Notes each for itself on macOS", async () => {
    // Only Notes exists at first. Disk access is judged by the Messages database alone, so it
    // reports a missing file while the Notes import works.
    addFile(NOTES);
    expect(await capabilitiesOn("darwin")).toMatchObject({
      fullDiskAccess: { available: false, reason: "file-not-found" },
      imports: { imessage: false, appleNotes: true, iphoneBackup: true },
    });
    addFile(MESSAGES);
    expect((await capabilitiesOn("darwin")).fullDiskAccess).toEqual({ available: true });
  });

  it("tells a file that can't be opened from one that is missing", async () => {
    // A folder in the file's place stands for a refusal: the tests may run as root, whom modes don't stop.
    writeFileSync(join(home, "Library"), "");
    // Library is a plain file here, so opening a path below it fails with ENOTDIR rather than
    // ENOENT. Every code other than ENOENT is reported as "no-permission".
    expect((await capabilitiesOn("darwin")).fullDiskAccess).toEqual({
      available: false,
      reason: "no-permission",
    });
  });
});
