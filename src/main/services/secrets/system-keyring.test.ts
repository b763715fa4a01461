/*
 * Runs the secret program as separate processes, with and without a real keyring on a private
 * D-Bus session, and judges them by their exit codes. Each test has one folder that its runs
 * share, so only the files in it and the keyring carry a secret from one run to the next.
 */
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../database/testing/temp-infrastructure.ts";

const SECRET = "sk-marked-51c09ae7";
const PROGRAM = join(import.meta.dirname, "testing/secret-process.ts");

/**
 * A program that can't be started has the status null, which also differs from 0 and so counts as
 * lacking.
 */
const lacksKeyring = ["dbus-run-session", "gnome-keyring-daemon"].some(
  (program) => spawnSync(program, ["--version"]).status !== 0,
);

/** Runs a command with nothing of this desktop's session, and gives its exit code. */
function run(folder: string, command: string, ...parameters: string[]): number | null {
  const { status, stdout, stderr } = spawnSync(command, parameters, {
    encoding: "utf8",
    env: { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder },
  });
  expect(stdout + stderr).not.toContain(SECRET);
  return status;
}

describe.runIf(process.platform === "linux")("secrets on this machine", { timeout: 120_000 }, () => {
  it("are read again in the next run through the desktop's keyring, and without it by nobody", ({ skip }) => {
    skip(lacksKeyring, "gnome-keyring and dbus-run-session are not installed");
    const folder = tempFolder();
    // In `sh -c` the parameters start at `$0`: here node, the program, the folder and the secret.
    // The `&&` chain gives 0 only if unlocking, storing and reading all succeed.
    const session = `
      printf password | gnome-keyring-daemon --unlock --components=secrets &&
      "$0" "$1" "$2" store "$3" && "$0" "$1" "$2" read "$3"`;
    const parameters = [process.execPath, PROGRAM, folder, SECRET];
    expect(run(folder, "dbus-run-session", "--", "sh", "-c", session, ...parameters)).toBe(0);

    expect(run(folder, process.execPath, PROGRAM, folder, "read", SECRET)).toBe(1);
    // Consent doesn't help either, as this secret was stored under the keyring's protection.
    expect(run(folder, process.execPath, PROGRAM, folder, "read", SECRET, "consent")).toBe(1);
    // Matches names that begin with "secrets.db", so SQLite's companion files too, and names that
    // end in ".key".
    const files = readdirSync(folder).filter((name) => /^secrets\.db|\.key$/.test(name));
    expect(files).toContain("secrets.db");
    // Latin-1 turns each byte into one character, so the ASCII secret would be found anywhere in a
    // binary file.
    for (const file of files) expect(readFileSync(join(folder, file), "latin1")).not.toContain(SECRET);
  });

  it("get the keyring's protection as soon as there is one", ({ skip }) => {
    skip(lacksKeyring, "gnome-keyring and dbus-run-session are not installed");
    const folder = tempFolder();
    expect(run(folder, process.execPath, PROGRAM, folder, "store", SECRET, "consent")).toBe(0);
    const keyFile = join(folder, "secure-storage.key");
    expect(existsSync(keyFile)).toBe(true);
    // The key file has to be gone after the first read in the session, and the second read must
    // manage without it.
    const session = `
      printf password | gnome-keyring-daemon --unlock --components=secrets &&
      "$0" "$1" "$2" read "$3" && test ! -e "$4" && "$0" "$1" "$2" read "$3"`;
    const parameters = [process.execPath, PROGRAM, folder, SECRET, keyFile];
    expect(run(folder, "dbus-run-session", "--", "sh", "-c", session, ...parameters)).toBe(0);
    expect(run(folder, process.execPath, PROGRAM, folder, "read", SECRET, "consent")).toBe(1);
  });

  it("need the user's consent in every run where there is no keyring", () => {
    const folder = tempFolder();
    const runTask = (...parameters: string[]) =>
      run(folder, process.execPath, PROGRAM, folder, ...parameters);
    expect(runTask("store", SECRET)).not.toBe(0);
    expect(runTask("store", SECRET, "consent")).toBe(0);
    // The consent given to the run before is not remembered, so this one reads null and exits with
    // 1.
    expect(runTask("read", SECRET)).toBe(1);
    expect(runTask("read", SECRET, "consent")).toBe(0);
  });
});
