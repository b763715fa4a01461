/*
 * Checks that trimToolResultsToBudget replaces the oldest results of tools with short notes, stops
 * as soon as the rest fits and leaves alone what is already a note. The last test covers the
 * estimate all this rests on.
 */
import type { ModelMessage } from "ai";
import { expect, it } from "vitest";
import { estimateContentPartTokens, estimateMessageTokens } from "./estimate-message-tokens.ts";
import { isTrimmedToolMessage, trimToolResultsToBudget } from "./trim-tool-results.ts";

const result = (value: string): ModelMessage => ({
  role: "tool",
  content: [{ type: "tool-result", toolCallId: "1", toolName: "search", output: { type: "text", value } }],
});

it("has the oldest results of tools make room for the newer ones", () => {
  const long = result("x".repeat(10_000));
  const messages: ModelMessage[] = [
    { role: "user", content: "y".repeat(10_000) },
    result("ok"),
    long,
    long,
    long,
  ];
  // Three long results and "ok" exceed room for two and a half. "ok" is passed over because a note
  // would be no smaller, then one long result gives way and the rest fits.
  const trimmed = trimToolResultsToBudget(messages, 2.5 * estimateMessageTokens(long));
  expect(trimmed).toMatchObject({ selected: 3, trimmed: 1, didTrim: true });
  expect(trimmed.messages.map(isTrimmedToolMessage)).toEqual([false, false, true, false, false]);
  // The size is that of the output as JSON: 10,000 characters and 26 around them make 10026 bytes.
  expect(JSON.stringify(trimmed.messages[2])).toContain("100");
  expect(messages[2]).toBe(long);

  const huge = trimToolResultsToBudget([result("x".repeat(1_000_000))], 1);
  expect(trimToolResultsToBudget(huge.messages, 1).messages[0]).toBe(huge.messages[0]);
  const { value } = JSON.parse(JSON.stringify(huge.messages[0])).content[0].output;
  // Begins like a note but goes on, so it has to count as a result and be trimmed.
  expect(trimToolResultsToBudget([result(value + "x".repeat(10_000))], 1)).toMatchObject({ trimmed: 1 });

  expect(trimToolResultsToBudget(messages, 0)).toMatchObject({
    messages,
    selected: 4,
    didTrim: false,
    tokenEstimate: 3 * estimateMessageTokens(long) + estimateMessageTokens(result("ok")),
  });
});

it("counts a picture by its name and not by its data", () => {
  const picture = { type: "image", image: "x".repeat(100_000) };
  expect(estimateContentPartTokens(picture)).toBe(estimateContentPartTokens("[image attachment]"));
  expect(estimateContentPartTokens({ type: "file", data: "x", filename: "plan.pdf" })).toBe(
    estimateContentPartTokens("[file attachment plan.pdf]"),
  );
});
