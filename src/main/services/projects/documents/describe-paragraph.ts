import {
  PROJECT_DOCUMENT_NODE_METADATA,
  type ProjectDocumentNodeType,
} from "../../../features/import-v2/shared/vocabulary/project-document-nodes.ts";

interface ParagraphKind {
  readonly type: ProjectDocumentNodeType;
  readonly pattern: RegExp;
}

/** The first that fits holds. The named groups are what is told of the paragraph. */
const KINDS: readonly ParagraphKind[] = [
  { type: "heading", pattern: /^(?<marks>#{1,6})\s/ },
  { type: "codeBlock", pattern: /^(?:```|~~~)\s*(?<language>[^\s`]*)/ },
  { type: "calloutBlock", pattern: /^>\s*\[!(?<variant>[\w-]+)\]/ },
  { type: "blockquote", pattern: /^>/ },
  { type: "horizontalRule", pattern: /^(?:(?:-\s*){3,}|(?:\*\s*){3,}|(?:_\s*){3,})$/ },
  { type: "listItem", pattern: /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/ },
];

/** What a paragraph's markdown says that it is, as the metadata of its block. */
export function describeParagraph(markdown: string) {
  const text = markdown.trim();
  const kind = KINDS.find(({ pattern }) => pattern.test(text));
  const { marks, ...attributes }: Record<string, unknown> = kind?.pattern.exec(text)?.groups ?? {};
  const node = PROJECT_DOCUMENT_NODE_METADATA[kind?.type ?? "paragraph"];
  const properties = node.properties({
    ...attributes,
    ...(typeof marks === "string" && { level: marks.length }),
  });
  return {
    type: "note",
    entity: {
      type: node.entityType,
      subtype: node.entitySubtype,
      ...(Object.keys(properties).length > 0 && { properties }),
    },
    shape: node.shape,
    role: node.role,
    // Also without any: those of what the paragraph was before no longer hold.
    propertyFlags: node.propertyFlags,
  };
}
