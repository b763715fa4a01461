/*
 * Writes a given reply in the JSON of the Responses API, as one body or as a stream of events.
 * Both start from the same items, so the ids, texts and arguments that a stream spells out match
 * the completed response. A stream opens with a response without output, then takes each item
 * through added, deltas and done, and closes with the full response.
 */
import type { SpokenReply, StreamedEvent, WireFormat } from "../model-reply.ts";

/** Of OpenAI and xAI. */
export const OPENAI_RESPONSES: WireFormat = {
  stream(reply) {
    const items = itemsOf(reply);
    return {
      words: [
        ["response.created", { response: describeResponse(reply, []) }],
        ...items.flatMap((item, index) => streamItem(item, index, reply)),
      ],
      end: [["response.completed", { response: describeResponse(reply, items) }]],
    };
  },
  whole: (reply) => describeResponse(reply, itemsOf(reply)),
  failure: [
    "error",
    { sequence_number: 9, code: "server_error", message: "The server had an error", param: null },
  ],
};

type Item = { readonly id: string; readonly type: string } & Record<string, unknown>;

/**
 * Items come in the order reasoning, message, calls, and an item's position becomes its
 * output_index. Reasoning or text that is empty makes no item, so a reply of calls alone has its
 * first call at index 0.
 */
function itemsOf({ reasoning, texts, calls }: SpokenReply): Item[] {
  const text = texts.join("");
  return [
    ...(reasoning
      ? [
          {
            type: "reasoning",
            id: "rs_1",
            status: "completed",
            encrypted_content: "c2VhbGVk",
            summary: [summaryOf(reasoning)],
          },
        ]
      : []),
    ...(text
      ? [
          {
            type: "message",
            id: "msg_1",
            role: "assistant",
            status: "completed",
            content: [{ type: "output_text", text, annotations: [] }],
          },
        ]
      : []),
    ...calls.map(({ id, name, input }) => ({
      type: "function_call",
      id: `fc_${id}`,
      status: "completed",
      call_id: id,
      name,
      arguments: JSON.stringify(input),
    })),
  ];
}

function streamItem(item: Item, output_index: number, { reasoning, texts }: SpokenReply): StreamedEvent[] {
  const place = { item_id: item.id, output_index };
  // A message sends one delta for each text, so "He" and "llo" give two deltas for an item whose
  // text is "Hello". Reasoning and arguments go out in one piece.
  const deltas: StreamedEvent[] =
    item.type === "message"
      ? texts.map((delta) => ["response.output_text.delta", { ...place, content_index: 0, delta }])
      : item.type === "reasoning"
        ? [
            ["response.reasoning_summary_part.added", { ...place, summary_index: 0, part: summaryOf("") }],
            ["response.reasoning_summary_text.delta", { ...place, summary_index: 0, delta: reasoning }],
            [
              "response.reasoning_summary_part.done",
              { ...place, summary_index: 0, part: summaryOf(reasoning) },
            ],
          ]
        : [["response.function_call_arguments.delta", { ...place, delta: item.arguments }]];
  // The item is announced with its content emptied, as the deltas fill it; the done event then
  // brings it in full. Later keys win in a spread, so the empty values must follow the item.
  const opened = {
    ...item,
    ...(item.type === "message" && { content: [] }),
    ...(item.type === "reasoning" && { summary: [] }),
    ...(item.type === "function_call" && { arguments: "" }),
  };
  return [
    ["response.output_item.added", { output_index, item: opened }],
    ...deltas,
    ["response.output_item.done", { output_index, item }],
  ];
}

function summaryOf(text: string): object {
  return { type: "summary_text", text };
}

function describeResponse({ modelId, usage }: SpokenReply, output: readonly Item[]): object {
  return {
    id: "resp_1",
    object: "response",
    created_at: 1_767_225_600,
    status: "completed",
    model: modelId,
    output,
    usage: {
      input_tokens: usage.input,
      output_tokens: usage.output,
      total_tokens: usage.input + usage.output,
      input_tokens_details: { cached_tokens: 0 },
      output_tokens_details: { reasoning_tokens: 0 },
    },
  };
}
