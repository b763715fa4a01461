/*
 * Runs tool events through the redaction with a made-up action whose sanitizers replace the query
 * and the content. Each case is tried with a tool that the lookup knows and with one that it
 * doesn't, whose event must come back as it was.
 */
import { expect, it } from "vitest";
import { redactToolEvent } from "./redact-tool-event.ts";

const reader = {
  id: "file.read",
  sanitizeInputForReceipt: (input: unknown) => ({ ...(input as object), query: "[REDACTED]" }),
  sanitizeOutputForReceipt: (output: unknown) => ({ ...(output as object), content: "[REDACTED]" }),
};
/**
 * The events say file_read while the lookup knows file.read, so the cases pass only if the name is
 * translated on the way.
 */
const redact = (event: object) =>
  redactToolEvent(event, (actionId) => (actionId === "file.read" ? reader : undefined));

const text = { content: [{ type: "text", text: "Dear Ada" }] };
const redacted = { redacted: true };

it.each([
  ["what was asked", { args: { query: "Ada", limit: 3 } }, { args: { query: "[REDACTED]", limit: 3 } }],
  ["a file as a program reads it", { result: text }, { result: redacted }],
  [
    "a file as a model reads it",
    { result: { structuredContent: { content: "Dear Ada" } } },
    { result: redacted },
  ],
  ["why there is no answer", { result: { ...text, isError: true } }, { result: { isError: true } }],
  [
    "what was written, once",
    { args: { contentRedacted: true, contentBytes: 9 } },
    { args: { contentBytes: 9 } },
  ],
])("an assistant outside that used a tool leaves %s", (_, event, expected) => {
  expect(redact({ toolName: "file_read", ...event })).toMatchObject(expected);
  // Without an action there are no sanitizers to apply, and even a contentRedacted flag stays.
  expect(redact({ toolName: "file_list", ...event })).toEqual({ toolName: "file_list", ...event });
});

it("keeps what an assistant outside has found, without what it looked for", () => {
  const search = { ...reader, id: "vault.search.lexical" };
  const called = { toolName: "vault_search_lexical", args: { query: "Ada" }, result: text };
  // The output sanitizer of this action would replace the content, yet the result of a search is
  // expected whole.
  expect(redactToolEvent(called, () => search)).toEqual({ ...called, args: { query: "[REDACTED]" } });
});
