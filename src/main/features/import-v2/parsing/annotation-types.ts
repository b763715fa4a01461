/** Stands before the text of each structural unit, and for each embedded object. */
export const BLOCK_MARKER = "\uFFFC";
/** Stands for a marker character that belongs to the text itself. */
export const ESCAPED_BLOCK_MARKER = "\\uFFFC";

/**
 * The plain names of the annotation types, without the vendor prefix that records carry. Some
 * aliases below lead to names that are not listed here, such as file_path, custom_url and
 * code_language, so a normalized type need not be one of these values.
 */
export const ANNOTATION_TYPES = {
  PARAGRAPH: "paragraph",
  HEADING: "heading",
  BLOCKQUOTE: "blockquote",
  BULLET_LIST: "bullet_list",
  ORDERED_LIST: "ordered_list",
  LIST_ITEM: "list_item",
  CODE_BLOCK: "code_block",
  FENCE: "fence",
  TABLE: "table",
  TABLE_ROW: "table_row",
  TABLE_CELL: "table_cell",
  THEMATIC_BREAK: "thematic_break",
  HORIZONTAL_RULE: "horizontal_rule",
  ROOT: "root",
  CALLOUT: "callout",
  HTML_BLOCK: "html_block",

  STRONG: "strong",
  EMPHASIS: "emphasis",
  DELETE: "delete",
  LINK: "link",
  CODE_INLINE: "code_inline",
  MEDIA: "media",
  HIGHLIGHT: "highlight",
  SUPERSCRIPT: "superscript",
  SUBSCRIPT: "subscript",
  /** Covers a formula in LaTeX with the signs around it. */
  FORMULA: "formula",
  HARDBREAK: "hardbreak",
  DATE: "date",
  FOOTNOTE: "footnote",
  HTML_INLINE: "html_inline",
  STYLED_SPAN: "styled_span",
  FRONTMATTER: "frontmatter",
  THINKING_BLOCK: "thinking_block",
  ARTIFACT: "artifact",

  ENTITY_REFERENCE: "entity_reference",
  CITATION_MARKER: "citation_marker",
  TRANSCLUSION: "transclusion",

  ROAM_TAG: "roam_tag",
  ROAM_COMPONENT: "roam_component",
  ROAM_ATTRIBUTE: "roam_attribute",
} as const;

/** Older and foreign names of annotation types. */
export const ANNOTATION_TYPE_ALIASES: Readonly<Record<string, string>> = {
  listItem: "list_item",
  tableRow: "table_row",
  tableCell: "table_cell",
  thematicBreak: "thematic_break",
  codeInline: "code_inline",
  htmlInline: "html_inline",
  htmlBlock: "html_block",
  styledSpan: "styled_span",
  code: "code_block",
  italic: "emphasis",
  "roam-italic": "emphasis",
  filePath: "file_path",
  "thinking-block": "thinking_block",
  thinkingBlock: "thinking_block",
  "custom-url": "custom_url",
  customUrl: "custom_url",
  "code-language": "code_language",
  codeLanguage: "code_language",
  roamComp: "roam_component",
  "roam-component": "roam_component",
  image: "media",
  video: "media",
  audio: "media",
  file: "media",
  "-kestrune-image": "media",
  "-kestrune-video": "media",
  "-kestrune-audio": "media",
  "-kestrune-file": "media",
  "roam-image": "media",
  "roam-wikilink": "link",
  "roam-alias": "link",
  wikilink: "link",
  "roam-block-reference": "transclusion",
  "roam-embed": "transclusion",
  wikiembed: "transclusion",
  blockref: "transclusion",
  embed: "transclusion",
  "roam-highlight": "highlight",
  "entity-reference": "entity_reference",
  "-kestrune-entity-reference": "entity_reference",
  "citation-marker": "citation_marker",
  "-kestrune-citation-marker": "citation_marker",
  "roam-tag": "roam_tag",
  "roam-attribute": "roam_attribute",
};

/** The type that an annotation record carries while a block is being parsed. */
export function vendorAnnotationType(type: string): string {
  // Turns "media" into "-kestrune-media". The prefix is added without a check, so a name that
  // already has it would get it twice. AnnotationDocument looks up its classes by keys of this
  // same form; a change here has to be made there, too.
  return `-kestrune-${type}`;
}

/**
 * Makes a single lookup, which is enough because no alias leads to another alias: "roam-image"
 * gives "media", and "media" gives itself. Names without an entry come back unchanged, even with a
 * vendor prefix, as "-kestrune-strong" does.
 */
export function normalizeAnnotationType(type: string): string {
  // Only own keys count. A plain index would also find what objects inherit, so that a type named
  // "constructor" would return a function.
  return Object.hasOwn(ANNOTATION_TYPE_ALIASES, type) ? ANNOTATION_TYPE_ALIASES[type]! : type;
}
