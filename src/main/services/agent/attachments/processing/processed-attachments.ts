import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import type { ReadsOn } from "../../../vault-query/reading/tell-part.ts";
import { type Telling, tellWithinRoom } from "../../../vault-query/reading/tell-within-room.ts";
import type { AttachmentContentItem, AttachmentSpec } from "./attachment-spec.ts";

export interface MultiModalImage {
  readonly type: "image";
  /** Base64 text. */
  readonly data: string;
  readonly mimeType: string;
}

/** What a model reads of one attachment, if anything. */
export interface AttachmentElement {
  readonly attachment: AttachmentSpec;
  readonly tell: Telling;
}

/** The attachments of one kind. */
export interface AttachmentGroup {
  readonly elements: readonly AttachmentElement[];
  readonly images?: readonly MultiModalImage[];
  readonly warnings?: readonly string[];
}

/** What a model reads and sees of attachments. */
export interface ProcessedAttachments {
  readonly formattedText: string;
  readonly multiModalContent?: readonly MultiModalImage[];
  readonly tokenCount: number;
  readonly metadata?: { readonly warnings: readonly string[] };
  /** Of which only the beginning had room, with what gives the model the rest. */
  readonly shortened?: ReadonlyMap<AttachmentSpec, ReadsOn>;
}

/** As much of an attachment as there is room for beside the words that describe it. */
export function tellElement(
  read: (mostTokens: number) => readonly AttachmentContentItem[],
  format: (items: readonly AttachmentContentItem[]) => string,
): Telling {
  return (mostTokens) => {
    const items = read(mostTokens);
    const tokensAround = estimateTokens(format(items.map(withoutText)));
    const fitting = estimateTokens(format(items)) > mostTokens ? read(mostTokens - tokensAround) : items;
    return { text: format(fitting), readsOn: fitting.find(({ readsOn }) => readsOn)?.readsOn };
  };
}

const withoutText = (item: AttachmentContentItem): AttachmentContentItem =>
  item.type === "metadata" ? item : { ...item, content: "" };

/** All of them share the room, whatever they are. */
export function joinGroups(groups: readonly AttachmentGroup[], mostTokens: number): ProcessedAttachments {
  const elements = groups.flatMap((group) => group.elements);
  const told = tellWithinRoom(
    elements.map(({ tell }) => tell),
    mostTokens,
  );
  const texts = new Map(elements.map((element, index) => [element, told[index]!.text]));
  const textsOfGroups = groups.map((group) =>
    group.elements
      .map((element) => texts.get(element))
      .filter(Boolean)
      .join("\n"),
  );
  const shortened = elements.flatMap(({ attachment }, index) => {
    const { readsOn } = told[index]!;
    return readsOn ? [[attachment, readsOn] as const] : [];
  });
  const images = groups.flatMap((group) => group.images ?? []);
  const warnings = groups.flatMap((group) => group.warnings ?? []);
  return {
    formattedText: textsOfGroups.filter(Boolean).join("\n\n"),
    tokenCount: told.reduce((total, { text }) => total + estimateTokens(text), 0),
    ...(images.length > 0 && { multiModalContent: images }),
    ...(warnings.length > 0 && { metadata: { warnings } }),
    ...(shortened.length > 0 && { shortened: new Map(shortened) }),
  };
}
