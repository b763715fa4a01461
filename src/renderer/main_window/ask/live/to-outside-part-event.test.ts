/*
 * Checks that a failed tool result without an error of its own takes the text inside its result as
 * the reason.
 */
import { expect, it } from "vitest";
import { type StreamPayload, StreamRendererChannel } from "../../../../../shared/channels/stream.ts";
import { toOutsidePartEvent } from "./to-outside-part-event.ts";

it("tells why a tool gave an assistant outside nothing", () => {
  const result = { content: [{ type: "text", text: "This call was denied." }], isError: true };
  const payload = { executionId: "run-1", toolCallId: "call-1", result, success: false } as StreamPayload;
  // The empty map is an answer without parts, so this step would get place 0.
  expect(toOutsidePartEvent(StreamRendererChannel.AGENT_TOOL_RESULT, payload, new Map())).toMatchObject({
    kind: "tool_result",
    success: false,
    error: "This call was denied.",
  });
});
