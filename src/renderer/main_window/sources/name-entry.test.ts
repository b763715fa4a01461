/*
 * Checks which blocks `nameEntry` calls by the word of their kind of source and which are merely
 * entries.
 */
import { expect, it } from "vitest";
import { nameEntry } from "./name-entry.ts";

it.each([
  ["outlook-pst", {}, "messages"],
  ["outlook-pst", { sourceUid: "pst:contact:7" }, "entries"],
  ["telegram", { sourceUid: "telegram_contact_0_Ann", container: 1 }, "entries"],
  ["telegram", { sourceUid: "telegram_chat_1", container: 1 }, "chats"],
  ["claude", {}, "conversations"],
  ["claude", { container: 1 }, "entries"],
  ["codex-local", { metadata: { blockType: "artifact_file" } }, "entries"],
  ["ics-calendar", { container: 1 }, "events"],
  ["ics-calendar", {}, "entries"],
  ["filesystem", { isEntry: false }, "entries"],
])("of a source of %s, %j is one of its %s", (datasourceName, block, names) => {
  // Each row gives only what matters to it; the spread comes last so that it wins over these
  // defaults.
  const entry = { isEntry: true, sourceUid: "a", container: null, metadata: {}, ...block };
  expect(nameEntry({ datasourceName, ...entry })[1]).toBe(names);
});
