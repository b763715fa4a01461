/*
 * Lets the application find the sessions of a coding assistant in a home folder, imports them, and
 * updates them after a session has grown. The files are written before the start, and the line
 * added later goes to the same session file, so the update has to recognize a known conversation.
 */
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/**
 * Makes one line of a session file. It ends with its line break, so lines can be joined or
 * appended as they are. The session is the same in each, which puts them into one conversation.
 */
const say = (role: string, content: string) =>
  `${JSON.stringify({ type: role, sessionId: "s", message: { role, content }, timestamp: "2025-01-02T03:04:05Z" })}\n`;

it("finds the sessions of an assistant on this computer, imports them, and brings them up to date", async () => {
  const home = tempFolder();
  const project = join(home, ".claude/projects/-work-pets");
  mkdirSync(project, { recursive: true });
  writeFileSync(
    join(project, "s.jsonl"),
    say("user", "Which pet is quiet?") + say("assistant", "A **fish**."),
  );
  // This file is no session; it makes the "1 other entry" counted beside the conversation below.
  writeFileSync(join(home, ".claude/CLAUDE.md"), "Answer briefly.");
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);

  await ada.click("link", "Imports");
  await ada.read("Found on this computer");
  await ada.click("button", "Import the sessions of Claude Code");
  await ada.click("button", "Import");
  await ada.find("button", "Update “Claude Code”");
  await ada.read("Brought up to date just now");

  // A further message in a known session must be reported as 1 changed conversation, not as a new
  // one.
  appendFileSync(join(project, "s.jsonl"), say("user", "And a cuddly one?"));
  await ada.click("button", "Update “Claude Code”");
  await ada.read("Changed 1 conversation");
  await ada.click("button", "Open “Claude Code”");
  await ada.click("radio", "About");
  await ada.read("Last update");
  await ada.read("1 conversation and 1 other entry");
  await ada.click("radio", "List");
  await ada.find("tree", "Entries");
  // Opens the entry that has the focus, so that the conversations below it come into view.
  await ada.press("ArrowRight");
  await ada.find("treeitem", /^Conversations/);
});
