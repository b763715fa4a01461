/*
 * Runs the real openers against small shell scripts that stand in for the system's programs. Each
 * test gets a temporary folder at the front of PATH, where `replaceProgram` puts a script that
 * records its arguments and ends with a chosen code. The tests then compare that record with what
 * the opener should have passed on.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { SystemOpeners } from "./system-openers.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const openers = new SystemOpeners(logger);

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kestrune-open-"));
  // The former PATH stays behind the folder, so only the replaced names change.
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Puts a program in the system's place that notes what it was given. */
function replaceProgram(name: string, exitCode = 0) {
  const file = join(folder, name);
  // The number of arguments comes first, then each on its own line. A path that was split at its
  // spaces would thus show a count above 1.
  writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "$#" "$@" > '${file}.given'\nexit ${exitCode}\n`);
  chmodSync(file, 0o755);
  // Undefined means that the program was never run.
  return () => (existsSync(`${file}.given`) ? readFileSync(`${file}.given`, "utf8") : undefined);
}

describe.runIf(process.platform === "linux")("SystemOpeners", () => {
  it("hands a path over as it is, whatever a command shell would make of it", async () => {
    const given = replaceProgram("xdg-open");
    const file = join(folder, "-a $(touch x) `b` 'c' \"d\"; e.txt");
    writeFileSync(file, "");
    expect(await openers.openPath(file)).toBe("");
    expect(given()).toBe(`1\n${file}\n`);
  });

  it("says why a path was not opened", async () => {
    replaceProgram("xdg-open", 3);
    expect(await openers.openPath(join(folder, "gone"))).toContain("gone");
    // The folder exists, so this failure comes from exit code 3, while the missing path above
    // fails before any program starts.
    expect(await openers.openPath(folder)).toContain("No program");
  });

  it.each([
    "file:///etc/passwd",
    "javascript:alert(1)",
    "smb://host/share",
    "data:text/html,x",
    "no address",
  ])("never opens the address %s", async (url) => {
    const given = replaceProgram("xdg-open");
    await expect(openers.openExternal(url)).rejects.toThrow();
    expect(given()).toBeUndefined();
  });

  it("opens web and mail addresses, and tells of the system's refusal", async () => {
    const given = replaceProgram("xdg-open");
    // Parsing the address encodes its space as `%20` but leaves `$(x)` alone, which must arrive
    // unexpanded.
    await openers.openExternal("https://example.org/a b?q=1&r=$(x)");
    expect(given()).toBe("1\nhttps://example.org/a%20b?q=1&r=$(x)\n");
    replaceProgram("xdg-open", 4);
    await expect(openers.openExternal("mailto:someone@example.org")).rejects.toThrow();
  });

  it("shows the folder itself where the file manager can't select a file", async () => {
    replaceProgram("dbus-send", 1);
    const given = replaceProgram("xdg-open");
    mkdirSync(join(folder, "records"));
    openers.showInFolder(join(folder, "records", "a, b.txt"));
    // `showInFolder` returns before its programs have run, so the record has to be waited for.
    await vi.waitFor(() => expect(given()).toBe(`1\n${join(folder, "records")}\n`));
  });
});
