import type { ModelMessage } from "ai";
import { breakMarkers } from "../../../local-models/gemma/gemma-markup.ts";
import type { TurnInterceptor } from "../steps/turn-interceptor.ts";

/**
 * Servers of local models write each call as one text, in which `<|im_start|>` begins a turn, also where somebody has
 * written it into a file. What the model has said itself stays as it is.
 */
export const BREAKS_MARKERS: TurnInterceptor = {
  beforeModelCall: (call) => ({
    ...call,
    system: breakMarkers(call.system),
    messages: call.messages.map((message) =>
      message.role === "assistant"
        ? message
        : ({ ...message, content: breakWithin(message.content) } as ModelMessage),
    ),
  }),
};

function breakWithin(value: unknown): unknown {
  if (typeof value === "string") return breakMarkers(value);
  if (Array.isArray(value)) return value.map(breakWithin);
  if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype)
    return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, breakWithin(field)]));
}
