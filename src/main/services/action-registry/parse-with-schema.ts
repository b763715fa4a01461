import type { ZodType } from "zod";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionIssue } from "./action-result.ts";

export type Parsed =
  | { readonly success: true; readonly data: unknown }
  | { readonly success: false; readonly issues: readonly ActionIssue[] };

/** A schema can hold code of its own. Where that throws, the value counts as invalid. */
export async function parseWithSchema(schema: ZodType, value: unknown): Promise<Parsed> {
  try {
    const parsed = await schema.safeParseAsync(value);
    return parsed.success ? parsed : { success: false, issues: parsed.error.issues };
  } catch (error) {
    return { success: false, issues: [{ path: [], message: messageOf(error) }] };
  }
}
