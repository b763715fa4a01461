/*
 * Checks which entries an answer may link to. An empty set forbids all of them, while undefined
 * says that nothing was noted, so the cases must tell the two apart.
 */
import { expect, it } from "vitest";
import type { MessageIR } from "../../../../../shared/agent/message-ir.ts";
import { listReadEntries } from "./list-read-entries.ts";

const mention = (id: string, validated: boolean) =>
  ({ kind: "inline", entityType: "block", id, snapshot: {}, validated }) as const;
/**
 * Both are named in the answer, but 8 is not validated, so 7 alone is left.
 */
const IR: MessageIR = { version: 1, nodes: [mention("7", true), mention("8", false)] };

it.each([
  ["what the model had read", { id: "a:answer", ir: IR }, new Set(["7"])],
  ["whatever an old answer names", { id: "a:answer" }, undefined],
  ["nothing while the answer is written", undefined, new Set()],
  ["nothing in an answer that was cut off", { id: "a:unfinished-answer", executionId: "a" }, new Set()],
])("lets an answer link to %s", (_, answer, entries) => {
  expect(listReadEntries(answer)).toEqual(entries);
});
