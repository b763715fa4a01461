/*
 * Sends a pending call and its failed result through groupParts. The wording of the error alone
 * decides the refusal that the step carries.
 */
import { expect, it } from "vitest";
import { groupParts } from "./group-parts.ts";

it.each([
  ["HITL approval rejected for action 'note.tidy'", "refused"],
  ["HITL approval timed out for action 'note.tidy'", "unanswered"],
  ["Action 'note.tidy' can't be used in a conversation that is limited to chosen sources.", "forbidden"],
  ["This call was denied. Don't repeat it unless the user asks for it.", "forbidden"],
])("says why a step was not taken: %s", (error, refusal) => {
  const place = { executionId: "run-1", toolCallId: "call-1" };
  const pieces = groupParts([
    { kind: "tool_call", ...place, partId: "1", seq: 1, toolName: "note.tidy", args: {}, status: "pending" },
    { kind: "tool_result", ...place, partId: "2", seq: 2, success: false, error },
  ]);
  // The arrays have to match in length, so the result must neither become a step of its own nor
  // open a second piece.
  expect(pieces).toMatchObject([{ steps: [{ status: "error", refusal }] }]);
});
