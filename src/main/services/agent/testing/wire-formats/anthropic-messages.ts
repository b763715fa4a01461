import { randomUUID } from "node:crypto";
import type { SpokenReply, StreamedEvent, WireFormat } from "../model-reply.ts";

export const ANTHROPIC_MESSAGES: WireFormat = {
  stream(reply) {
    const { usage } = reply;
    const message = { ...describeMessage(reply), content: [], stop_reason: null };
    return {
      words: [
        ["message_start", { message }],
        ...blocksOf(reply).flatMap((block, index): StreamedEvent[] => [
          ["content_block_start", { index, content_block: block.opened }],
          ...block.deltas.map((delta): StreamedEvent => ["content_block_delta", { index, delta }]),
          ["content_block_stop", { index }],
        ]),
      ],
      end: [
        [
          "message_delta",
          {
            delta: { stop_reason: stopReasonOf(reply), stop_sequence: null },
            usage: { output_tokens: usage.output },
          },
        ],
        ["message_stop", {}],
      ],
    };
  },
  whole: (reply) => ({ ...describeMessage(reply), content: blocksOf(reply).map(({ whole }) => whole) }),
  failure: ["error", { error: { type: "overloaded_error", message: "Overloaded" } }],
};

interface Block {
  readonly opened: object;
  readonly deltas: readonly object[];
  readonly whole: object;
}

function blocksOf({ reasoning, texts, calls }: SpokenReply): Block[] {
  const text = texts.join("");
  const thinking: Block = {
    opened: { type: "thinking", thinking: "", signature: "" },
    deltas: [
      { type: "thinking_delta", thinking: reasoning },
      { type: "signature_delta", signature: "signed" },
    ],
    whole: { type: "thinking", thinking: reasoning, signature: "signed" },
  };
  const spoken: Block = {
    opened: { type: "text", text: "" },
    deltas: texts.map((part) => ({ type: "text_delta", text: part })),
    whole: { type: "text", text },
  };
  return [
    ...(reasoning ? [thinking] : []),
    ...(text ? [spoken] : []),
    ...calls.map(({ id, name, input }) => ({
      opened: { type: "tool_use", id, name, input: {} },
      deltas: [{ type: "input_json_delta", partial_json: JSON.stringify(input) }],
      whole: { type: "tool_use", id, name, input },
    })),
  ];
}

function describeMessage(reply: SpokenReply): object {
  const { modelId, usage } = reply;
  return {
    id: `msg_${randomUUID()}`,
    type: "message",
    role: "assistant",
    model: modelId,
    stop_reason: stopReasonOf(reply),
    stop_sequence: null,
    usage: { input_tokens: usage.input, output_tokens: usage.output },
  };
}

function stopReasonOf({ calls }: SpokenReply): string {
  return calls.length > 0 ? "tool_use" : "end_turn";
}
