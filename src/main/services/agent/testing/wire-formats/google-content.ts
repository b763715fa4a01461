/*
 * Writes a given reply in the JSON of Google's content API, as a stream of events or as one body.
 * Both ways lay out the parts alike, reasoning first, then text, then calls, and end with the
 * finish reason and token counts.
 */
import type { SpokenReply, StreamedEvent, WireFormat } from "../model-reply.ts";

export const GOOGLE_CONTENT: WireFormat = {
  stream(reply) {
    const { reasoning, texts, calls } = reply;
    // Texts stay apart, so two of them make two events, where the whole reply joins them into one
    // part.
    const parts = [
      ...(reasoning ? [{ text: reasoning, thought: true }] : []),
      ...texts.map((text) => ({ text })),
      ...calls.map(describeCall),
    ];
    return {
      words: parts.map((part): StreamedEvent => ["", answer([part])]),
      end: [["", { ...answer([{ text: "" }], "STOP"), ...describeUsage(reply) }]],
    };
  },
  whole(reply) {
    const { reasoning, texts, calls } = reply;
    const text = texts.join("");
    const parts = [
      ...(reasoning ? [{ text: reasoning, thought: true }] : []),
      ...(text ? [{ text }] : []),
      ...calls.map(describeCall),
    ];
    return { ...answer(parts, "STOP"), ...describeUsage(reply) };
  },
  failure: ["", { error: { code: 503, message: "The model is overloaded.", status: "UNAVAILABLE" } }],
};

function answer(parts: readonly object[], finishReason?: string): object {
  // Spreading an undefined finish reason adds no key, so events before the last carry none.
  return {
    candidates: [{ index: 0, content: { role: "model", parts }, ...(finishReason && { finishReason }) }],
  };
}

function describeCall({ name, input }: SpokenReply["calls"][number]): object {
  return { functionCall: { name, args: input }, thoughtSignature: "c2lnbmVk" };
}

function describeUsage({ modelId, usage: { input, output } }: SpokenReply): object {
  return {
    modelVersion: modelId,
    usageMetadata: { promptTokenCount: input, candidatesTokenCount: output, totalTokenCount: input + output },
  };
}
