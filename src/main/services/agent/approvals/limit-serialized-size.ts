import type { z } from "zod";

const MAX_BYTES = 4096;

/** Nobody reads more on a card, and a flood of text could hide what is about to happen. */
export function limitSerializedSize(field: string) {
  return (value: unknown, context: z.core.$RefinementCtx<unknown>): void => {
    const size = measure(value);
    if (size !== undefined && size <= MAX_BYTES) return;
    const reason = size === undefined ? "unserializable; likely circular" : `got ${size} bytes`;
    context.addIssue({ code: "custom", message: `${field} exceeds 4 KB serialized size (${reason})` });
  };
}

/** Gives nothing for what has no JSON text. */
function measure(value: unknown): number | undefined {
  if (value === undefined) return 0;
  try {
    const json: string | undefined = JSON.stringify(value);
    return json === undefined ? undefined : Buffer.byteLength(json);
  } catch {
    return undefined;
  }
}
