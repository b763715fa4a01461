/*
 * Checks that a source reference has the shape its kind calls for and holds no remote address, and
 * reduces a reference to a digest.
 */
import { z } from "zod";
import { canonicalJson } from "../canonical-json.ts";
import { digestOf } from "../digest.ts";
import { type AttachmentSourceKind, AttachmentSourceKindSchema } from "./attachment-grant.ts";
import { AttachmentGrantError } from "./attachment-grant-error.ts";
import { containsRemoteUrl } from "./contains-remote-url.ts";

const REFERENCES = {
  block: z.looseObject({ type: z.literal("block"), blockId: z.union([z.string().min(1), z.number()]) }),
  pending_upload: z.looseObject({ type: z.enum(["file", "image"]), fileName: z.string() }),
} as const satisfies Record<AttachmentSourceKind, z.ZodType>;

/** Only what lies in the vault or was handed over with the message can be attached: nothing is fetched for it. */
export function assertAttachable(sourceKind: string, sourceRef: unknown): void {
  // The kind arrives as a plain string, so it is checked before it picks a schema.
  const kind = AttachmentSourceKindSchema.safeParse(sourceKind);
  if (!kind.success) throw invalid(`Attachment source kind is not supported: ${sourceKind}`);
  if (!REFERENCES[kind.data].safeParse(sourceRef).success) {
    throw invalid(`Attachment source reference does not fit the kind: ${sourceKind}`);
  }
  // Searches the raw reference, so members the loose schemas let through are covered too.
  if (containsRemoteUrl(sourceRef)) throw invalid("Attachment source reference must not hold a remote URL");
}

/**
 * Key order makes no difference, but types do: blockId 7 and "7" both pass the check and become
 * different texts before hashing.
 */
export const hashSourceRef = (sourceRef: unknown): string => digestOf(canonicalJson(sourceRef));

const invalid = (message: string) => new AttachmentGrantError("invalid_grant", message);
