import type { ModelMessage, ToolResultPart } from "ai";
import { expect, it } from "vitest";
import { estimateMessageTokens } from "./estimate-message-tokens.ts";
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
    shortenToolResults(messages, budget, (tool) => ({ tool, input: "a smaller limit" }));
  const [shortened] = shorten(1000) as [ModelMessage];
  expect(shortened.content[1]).toBe(short);
  expect(shortened.content[0]).toEqual(shortened.content[2]);
  expect(JSON.stringify(shortened.content[0])).toMatch(
    /Once upon a time.*the rest: read, a smaller limit\.\]/,
  );
  expect(estimateMessageTokens(shortened)).toBeLessThan(1200);
  expect(shorten(100_000)).toBe(messages);
});
