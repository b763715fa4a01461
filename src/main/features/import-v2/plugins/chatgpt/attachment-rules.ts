import { resolveResourceIdentity } from "../../shared/resource-identity.ts";
import { ChatGptFileType } from "./chatgpt-file-type.ts";
import { getMimeTypeFromExtension } from "./get-mime-type-from-extension.ts";

/** What the content told, where the name can't. */
export interface ContentFlags {
  readonly isImage?: boolean;
  readonly isAudio?: boolean;
  /** A recording that the service stored in another form. */
  readonly isConvertedAudio?: boolean;
}

export interface AttachmentIdentity {
  readonly type: ChatGptFileType;
  readonly uid: string;
  readonly mimeType: string;
  /** Its own name, or one with the extension that its content calls for. */
  readonly originalName: string;
  readonly contentFlags?: ContentFlags;
}

/** How the files of a scan are told apart. */
export interface AttachmentRule {
  readonly identify: (name: string, head: Buffer) => AttachmentIdentity;
  /** Of the name that stands in for the message that refers to the file, until one does. */
  readonly referencePrefix: string;
}

export interface RootScan extends AttachmentRule {
  readonly subject: string;
  readonly takes: (name: string) => boolean;
  readonly expectsNoExtension?: boolean;
}

const IMAGE_EXTENSION = /\.(?:webp|png|jpe?g|gif)$/i;
const DAT_EXTENSION = /\.dat$/i;
/** Without an extension, or with one that anything may have. */
const SAYS_NOTHING = /(?:\.dat|^[^.]+)$/i;
const DOCUMENT_EXTENSION = /\.(?:json|txt|pdf|docx?|csv|mp[34]|wav|m4a)$/i;

/** Whether only its content can tell what the file is. */
export function hasListedExtension(name: string): boolean {
  return [IMAGE_EXTENSION, DAT_EXTENSION, DOCUMENT_EXTENSION].some((pattern) => pattern.test(name));
}

export const folderRule = (type: ChatGptFileType): AttachmentRule => ({
  identify: (name, head) => {
    const identity = byExtension(type, type)(name);
    if (!SAYS_NOTHING.test(name)) return identity;
    const { mimeType, originalName } = readContent(name, head);
    return { ...identity, mimeType, originalName };
  },
  referencePrefix: "chatgpt_resource",
});

/** The scans of the files that lie directly in the export, in their order. */
export const ROOT_SCANS: readonly RootScan[] = [
  {
    subject: "root user uploads",
    // Newer documents are named like generated images.
    takes: (name) =>
      (name.startsWith("file-") && !DAT_EXTENSION.test(name)) ||
      (name.startsWith("file_") && DOCUMENT_EXTENSION.test(name)),
    identify: byExtension(ChatGptFileType.USER_UPLOAD, "user_upload"),
    referencePrefix: "chatgpt_attachment",
  },
  {
    subject: "root DALL-E images",
    takes: (name) => name.startsWith("file_") && IMAGE_EXTENSION.test(name),
    identify: byExtension(ChatGptFileType.DALLE_GENERATION, "dalle_root"),
    referencePrefix: "chatgpt_dalle",
  },
  {
    subject: "root sediment files",
    takes: (name) => /^file[_-]/.test(name) && DAT_EXTENSION.test(name),
    identify: byContent({ audio: "audio", image: "dalle_dat", other: "system_gen" }, "isConvertedAudio"),
    referencePrefix: "chatgpt_attachment",
  },
  {
    subject: "root extensionless files",
    takes: (name) => /^file[_-]/.test(name) && !hasListedExtension(name),
    expectsNoExtension: true,
    identify: byContent({ audio: "audio_noext", image: "dalle_noext", other: "system_noext" }, "isAudio"),
    referencePrefix: "chatgpt_attachment",
  },
];

function byExtension(type: ChatGptFileType, uidPrefix: string): (name: string) => AttachmentIdentity {
  return (name) => ({
    type,
    uid: `${uidPrefix}-${name}`,
    mimeType: getMimeTypeFromExtension(name),
    originalName: name,
  });
}

function byContent(
  uidPrefixes: Readonly<Record<"audio" | "image" | "other", string>>,
  audioFlag: "isAudio" | "isConvertedAudio",
): AttachmentRule["identify"] {
  return (name, head) => {
    const { resourceType, ...named } = readContent(name, head);
    const kind = resourceType === "audio" || resourceType === "image" ? resourceType : "other";
    const uid = `${uidPrefixes[kind]}-${name}`;
    const contentFlags = { [audioFlag]: kind === "audio", isImage: kind === "image" };
    return { type: TYPE_OF_KIND[kind], uid, ...named, contentFlags };
  };
}

/** What a file is by its name and its first bytes. */
export function readContent(name: string, headBuffer: Buffer) {
  const { resourceType, mimeType, canonicalName } = resolveResourceIdentity({
    originalName: name,
    declaredMimeType: "application/octet-stream",
    headBuffer,
  });
  return { resourceType, mimeType, originalName: canonicalName };
}

const TYPE_OF_KIND = {
  audio: ChatGptFileType.AUDIO_RECORDING,
  image: ChatGptFileType.DALLE_GENERATION,
  other: ChatGptFileType.SYSTEM_GENERATED,
} as const;
