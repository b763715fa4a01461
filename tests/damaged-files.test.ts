/*
 * Overwrites the databases of a stopped application with plain text and starts it again on the
 * same folder. For the vault, the window must say that it can't be read and offer its file and
 * folder. For others, notifications must tell of the damage, and damaged files must be kept under
 * another name.
 */
import { globSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { Person } from "./support/person.ts";
import { itForAda } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

itForAda(
  "Damaged databases are told, kept and replaced where nothing is lost by that",
  async ({ application, ada }) => {
    await ada.read("Bring in your first records");
    // The process has to be gone before its files are overwritten, or it could still write to
    // them.
    application.process.kill("SIGKILL");
    await application.ended;
    const { userDataFolder } = application;
    const [vault] = globSync(join(userDataFolder, "config/vaults/*/vault-*.db"));
    const names = ["eventstore.db", "agent-receipts.db", "secrets.db", "settings.db"];
    const files = [vault!, ...names.map((name) => join(userDataFolder, "config/database", name))];
    for (const file of files) {
      // SQLite could bring back pages from a write-ahead log that the kill has left, and so hide
      // the damage.
      rmSync(`${file}-wal`, { force: true });
      writeFileSync(file, "no database any more ".repeat(500));
    }

    const restarted = new Person(await startApplication({ userDataFolder }).mainPage());
    await restarted.read("This vault can’t be read");
    await restarted.find("button", "Show the file");
    await restarted.find("button", "Open the vault’s folder");
    await restarted.click("button", /^Notifications/);
    await restarted.read("The history of activities was damaged. Kestrune has begun a new one");
    await restarted.read("The record of actions was damaged. Kestrune has begun a new one");
    await restarted.read("Your settings were damaged. Please check them, above all your spending limits.");
    expect(globSync(join(userDataFolder, "config/database/*.damaged-*")).length).toBeGreaterThanOrEqual(2);
  },
);
