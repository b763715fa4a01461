import { estimateTokens } from "../../../../libs/estimate-tokens.ts";

export interface MultiModalImage {
  readonly type: "image";
  /** Base64 text. */
  readonly data: string;
  readonly mimeType: string;
}

/** What a model reads and sees of attachments. */
export interface ProcessedAttachments {
  readonly formattedText: string;
  readonly multiModalContent?: readonly MultiModalImage[];
  readonly tokenCount: number;
  readonly metadata?: { readonly warnings: readonly string[] };
}

/** One kind of attachments, each of which has become an element or nothing. */
export function joinElements(
  elements: readonly string[],
  images: readonly MultiModalImage[] = [],
): ProcessedAttachments {
  const kept = elements.filter(Boolean);
  return {
    formattedText: kept.join("\n"),
    tokenCount: kept.reduce((total, element) => total + estimateTokens(element), 0),
    ...(images.length > 0 && { multiModalContent: images }),
  };
}

export function answerWarning(warning: string): ProcessedAttachments {
  return { formattedText: "", tokenCount: 0, metadata: { warnings: [warning] } };
}

export function joinGroups(groups: readonly ProcessedAttachments[]): ProcessedAttachments {
  const images = groups.flatMap(({ multiModalContent = [] }) => multiModalContent);
  const warnings = groups.flatMap(({ metadata }) => metadata?.warnings ?? []);
  return {
    formattedText: groups
      .map(({ formattedText }) => formattedText)
      .filter(Boolean)
      .join("\n\n"),
    tokenCount: groups.reduce((total, { tokenCount }) => total + tokenCount, 0),
    ...(images.length > 0 && { multiModalContent: images }),
    ...(warnings.length > 0 && { metadata: { warnings } }),
  };
}
