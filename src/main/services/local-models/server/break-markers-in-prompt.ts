import { breakMarkers } from "../gemma/gemma-markup.ts";
import type { ModelCallOptions } from "../language-model.ts";

type Prompt = ModelCallOptions["prompt"];

/**
 * Servers write each prompt as one text, in which `<|im_start|>` begins a turn, also where somebody has written it into a
 * file. What the model has said itself stays as it is.
 */
export function breakMarkersInPrompt(prompt: Prompt): Prompt {
  return prompt.map((message) =>
    message.role === "assistant"
      ? message
      : ({ ...message, content: breakWithin(message.content) } as Prompt[number]),
  );
}

function breakWithin(value: unknown): unknown {
  if (typeof value === "string") return breakMarkers(value);
  if (Array.isArray(value)) return value.map(breakWithin);
  if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype)
    return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, breakWithin(field)]));
}
