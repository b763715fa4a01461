import type { AttachmentRef, PendingUpload } from "../../../../../shared/agent/attachment-ref.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { readFile } from "./kept-files.ts";

interface Named {
  readonly id: string;
  readonly name: string;
}

interface AttachedFile extends Named {
  readonly kind: "file";
  /** As the browser tells it; often empty. */
  readonly type: string;
  readonly size: number;
}

/** An entry of the vault or a part of one, by its row key. */
export interface AttachedEntry extends Named {
  readonly kind: "entry";
  /** "note", "part of a conversation". */
  readonly what: string;
  /** Where it lies. */
  readonly source: Pick<UiDatastore, "_id" | "datasourceId">;
}

/** Is there throughout a conversation, which must not have begun. */
interface AttachedCollection extends Named {
  readonly kind: "collection";
  readonly guid: string;
  readonly count: number;
}

/** Something that goes with a message. */
export type Attachment = AttachedFile | AttachedEntry | AttachedCollection;

export const isPicture = ({ type }: { readonly type: string }): boolean => type.startsWith("image/");

/** Fails for a file that isn't kept any more: nobody should think that it was read. */
export async function toAttachmentRef(attachment: Exclude<Attachment, AttachedCollection>) {
  const { name } = attachment;
  if (attachment.kind === "entry") {
    return { type: "block", display: name, blockId: attachment.id } satisfies AttachmentRef;
  }
  const file = await readFile(attachment.id);
  if (!file) throw new Error(`“${name}” is not at hand any more. Attach it again.`);
  const upload = await toUpload(file, attachment);
  return isPicture(attachment)
    ? ({ type: "image", display: name, source: { type: "pendingUpload", upload } } satisfies AttachmentRef)
    : ({ type: "file", display: name, pendingUpload: upload } satisfies AttachmentRef);
}

async function toUpload(
  file: Blob,
  { name: fileName, type: mimeType }: Pick<AttachedFile, "name" | "type">,
): Promise<PendingUpload> {
  return { data: await toBase64(file), fileName, mimeType };
}

function toBase64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ""));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}
