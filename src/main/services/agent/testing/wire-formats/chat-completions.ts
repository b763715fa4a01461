import type { SpokenReply, StreamedEvent, WireFormat } from "../model-reply.ts";

/** OpenAI's older form, which all local model servers speak. */
export const CHAT_COMPLETIONS: WireFormat = {
  stream(reply) {
    const { reasoning, texts, calls } = reply;
    const chunk = (delta: object, finish_reason: string | null = null): StreamedEvent => [
      "",
      { ...describe(reply, "chat.completion.chunk"), choices: [{ index: 0, delta, finish_reason }] },
    ];
    return {
      words: [
        chunk({ role: "assistant", content: "" }),
        ...(reasoning ? [chunk({ reasoning_content: reasoning })] : []),
        ...texts.map((content) => chunk({ content })),
        ...calls.map((call, index) => chunk({ tool_calls: [{ index, ...describeCall(call) }] })),
      ],
      end: [
        chunk({}, finishReasonOf(reply)),
        ["", { ...describe(reply, "chat.completion.chunk"), choices: [], usage: describeUsage(reply) }],
      ],
    };
  },
  whole(reply) {
    const { reasoning, texts, calls } = reply;
    const message = {
      role: "assistant",
      content: texts.join("") || null,
      ...(reasoning && { reasoning_content: reasoning }),
      ...(calls.length > 0 && { tool_calls: calls.map(describeCall) }),
    };
    return {
      ...describe(reply, "chat.completion"),
      choices: [{ index: 0, message, finish_reason: finishReasonOf(reply) }],
      usage: describeUsage(reply),
    };
  },
  failure: ["", { error: { message: "The server had an error", type: "server_error", code: null } }],
};

function describe({ modelId }: SpokenReply, object: string): object {
  return { id: "chatcmpl-1", object, created: 1_767_225_600, model: modelId };
}

function describeCall({ id, name, input }: SpokenReply["calls"][number]): object {
  return { id, type: "function", function: { name, arguments: JSON.stringify(input) } };
}

function describeUsage({ usage: { input, output } }: SpokenReply): object {
  return { prompt_tokens: input, completion_tokens: output, total_tokens: input + output };
}

function finishReasonOf({ calls }: SpokenReply): string {
  return calls.length > 0 ? "tool_calls" : "stop";
}
