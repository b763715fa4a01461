/*
 * Checks how shortenToolResults divides a token budget among the results of tools, and what it
 * tells the model about the rest. The first two tests give it a fixed way to read on and look at
 * which words survive. The third joins it with readOnByLess and findRestOfFile and tries one
 * budget after another, so that the offset in the closing note has to match the text before it.
 */
import type { ModelMessage, ToolResultPart } from "ai";
import { expect, it } from "vitest";
import { escapeSourceText } from "../../../../vault-query/projections/escape-source-text.ts";
import { findRestOfFile, projectResolvedBytes } from "../../../receipts/project-resolved-bytes.ts";
import type { ToolCatalogEntry } from "../../../tools/catalog/tool-catalog-entry.ts";
import { estimateMessageTokens } from "./estimate-message-tokens.ts";
import { readOnByLess } from "./read-on-by-less.ts";
import { shortenToolResults } from "./shorten-tool-results.ts";

const result = (value: string): ToolResultPart => ({
  type: "tool-result",
  toolCallId: "1",
  toolName: "read",
  output: { type: "text", value },
});

it("leaves short results whole beside long ones, which share the rest of the room", () => {
  const short = result("The miller is Tomas.");
  const long = result("Once upon a time ".repeat(1000));
  const messages: ModelMessage[] = [{ role: "tool", content: [long, short, long] }];
  const shorten = (budget: number) =>
    shortenToolResults(messages, budget, ({ toolName: tool }) => ({ tool, input: "a smaller limit" }));
  const [shortened] = shorten(1000) as [ModelMessage];
  // A part within its share is passed on as the same object, not as an equal copy.
  expect(shortened.content[1]).toBe(short);
  expect(shortened.content[0]).toEqual(shortened.content[2]);
  expect(JSON.stringify(shortened.content[0])).toMatch(
    /Once upon a time.*the rest: read, a smaller limit\.\]/,
  );
  // The room covers only the beginning that is quoted. The closing note comes on top, hence 1200
  // for a budget of 1000.
  expect(estimateMessageTokens(shortened)).toBeLessThan(1200);
  // Where everything fits, findMostForEach gives undefined and the very array that came in is
  // handed back.
  expect(shorten(100_000)).toBe(messages);
});

it("keeps the words of a newsletter rather than its long addresses, within the same room", () => {
  // Each offer has an address of more than 500 characters beside six that are worth reading, so a
  // plain cut would spend nearly all the room on addresses.
  const offers = Array.from({ length: 300 }, (_, index) => {
    return `${index}: https://click.example.org/${"a1".repeat(250)}\n春天的郁金香`;
  });
  const output = { type: "json", value: { content: offers.join("\n") } } as const;
  const messages: ModelMessage[] = [{ role: "tool", content: [{ ...result(""), output }] }];
  const shorten = (budget: number) => shortenToolResults(messages, budget, () => ({ tool: "", input: "" }));
  const [shortened] = shorten(8000) as [ModelMessage];
  expect(JSON.stringify(shortened).match(/春天的郁金香/g)?.length).toBeGreaterThan(250);
  expect(estimateMessageTokens(shorten(1000)[0]!)).toBeLessThan(1200);
});

it("names the place of a file from which on a model had no room for it", () => {
  const tool = {
    actionId: "file.read",
    sideEffectClass: "read",
    findRest: findRestOfFile,
  } as ToolCatalogEntry;
  // Quotes, backslashes and line breaks grow when written as JSON, and the emoji takes two UTF-16
  // units, so a position in the answer is not the same position in the file.
  const text = 'He said: "Über <b>3 & 4</b> &amp; 😀\\".\n\n'.repeat(30).trimEnd();
  const readsOn = { tool: "file.read", input: `blockId 5, offset ${100 + text.length}` };
  const part = { hasText: true, text, mimeType: "text/plain", offset: 100, readsOn };
  const { structuredContent } = projectResolvedBytes(
    { bytes: Buffer.from(text), forModel: part },
    "resource",
  )!;
  const call = {
    type: "tool-call",
    toolCallId: "1",
    toolName: "read",
    input: { blockId: "5", offset: 100 },
  } as const;
  const output = { type: "json", value: structuredContent as { content: string } } as const;
  const messages: ModelMessage[] = [
    { role: "assistant", content: [call] },
    { role: "tool", content: [{ ...result(""), output }] },
  ];
  const whole = estimateMessageTokens(messages[1]!);
  // Ends before the whole estimate: from there on the result would fit, stay JSON and have no note
  // to match.
  for (let budget = 50; budget < whole; budget += 1) {
    // Looks the call up in all messages, since its input is in the assistant's message, which the
    // slice below leaves out.
    const findReadsOn = readOnByLess({ getByProviderName: () => tool }, messages);
    const [shortened] = shortenToolResults(messages.slice(1), budget, findReadsOn) as [ModelMessage];
    const [{ output: told }] = shortened.content as [ToolResultPart & { output: { value: string } }];
    const [, beginning, offset] = /^(.*)\n\n\[.*: file\.read, blockId 5, offset (\d+)\.\]$/s.exec(
      told.value,
    )!;
    // The part begins at offset 100, so a note that says 340 means that 240 characters were read.
    const read = text.slice(0, Number(offset) - 100);
    expect(beginning).toContain(JSON.stringify(escapeSourceText(read).text).slice(1, -1));
    // Eight characters more must not be there, or the model would read again what it already has.
    const next = text.slice(0, read.length + 8);
    if (read !== text)
      expect(beginning).not.toContain(JSON.stringify(escapeSourceText(next).text).slice(1, -1));
  }
});
