/*
 * Starts the application under conditions in which it can't run, and checks that it gives up with
 * exit code 1 and a sentence that names the cause. A test sets up the obstacle and hands the
 * started application to expectRefusal.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { Application } from "./support/application.ts";
import { startApplication } from "./support/start.ts";

async function expectRefusal(application: Application, reason: string): Promise<void> {
  expect(await application.ended).toBe(1);
  expect(application.output).toContain(reason);
  // A refusal is a message for the user, so no line may look like an entry of a stack trace, which
  // is indented and begins with "at".
  expect(application.output).not.toMatch(/^ +at /m);
  expect(application.isAlive()).toBe(false);
}

it("A missing browser is named", async () => {
  const application = startApplication({ environment: { KESTRUNE_BROWSER: "/opt/none/chromium" } });
  await expectRefusal(application, 'KESTRUNE_BROWSER names "/opt/none/chromium", but there is no such file.');
});

it("What a failing browser said is in the log", async () => {
  const folder = tempFolder();
  const browser = join(folder, "chromium");
  // A shell script plays the browser: it has to be executable, complains on stderr and exits with
  // 3.
  writeFileSync(browser, "#!/bin/sh\necho 'The zygote went away' >&2\nexit 3\n", { mode: 0o755 });
  const application = startApplication({
    userDataFolder: join(folder, "data"),
    environment: { KESTRUNE_BROWSER: browser },
  });
  await expectRefusal(application, "The browser that shows Kestrune's window could not be started.");
  expect(application.readErrors()).toContain("The zygote went away");
});

it("A user-data folder that can't be written is named", async () => {
  // Nobody can create a folder below a file, so this works even when the tests run as root, whom
  // permissions wouldn't stop.
  const userDataFolder = join(import.meta.filename, "data");
  const application = startApplication({ userDataFolder });
  await expectRefusal(
    application,
    `Kestrune keeps its data in "${userDataFolder}", but it can't write there.`,
  );
});

it("A folder that another program has locked is no running application", async () => {
  const userDataFolder = mkdtempSync(join(tmpdir(), "kestrune-e2e-"));
  onTestFinished(() => rmSync(userDataFolder, { recursive: true }));
  const lock = new Database(join(userDataFolder, "instance.lock"));
  // The open transaction keeps the lock until the connection is closed. Vitest runs these
  // finishing hooks last to first, so that happens before the folder is removed.
  lock.exec("BEGIN EXCLUSIVE");
  onTestFinished(() => void lock.close());
  await expectRefusal(
    startApplication({ userDataFolder }),
    `"${userDataFolder}" is in use, but no running Kestrune answers.`,
  );
});
