import type { PreparedAttachmentEntry } from "../../agent/attachments/resolution/turn-attachment-input.ts";
import type { AttachmentGrant } from "../../agent/memory/attachments/attachment-grant.ts";

/** A picture that goes with the message. */
export interface LocalImageInput {
  readonly type: "local_image";
  readonly path: string;
  readonly display?: string;
  readonly mimeType: string;
}

/** Of what was attached, the pictures whose files the program may still read. */
export function buildLocalImageInputs(
  entries: readonly PreparedAttachmentEntry[],
  grants: readonly Pick<AttachmentGrant, "grantId" | "revokedAt">[],
): LocalImageInput[] {
  const active = new Set(grants.filter(({ revokedAt }) => revokedAt === null).map(({ grantId }) => grantId));
  return entries.flatMap(({ grantId, materializedPath: path, mimeType, displayName }) =>
    path && mimeType?.startsWith("image/") && active.has(grantId)
      ? [{ type: "local_image", path, ...(displayName && { display: displayName }), mimeType }]
      : [],
  );
}
