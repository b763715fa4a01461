import { createHash } from "node:crypto";

/** Tells whether two texts are the same without telling what they say. */
export const digestOf = (text: string): string => createHash("sha256").update(text).digest("hex");
