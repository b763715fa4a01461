import type { ComponentEntity, ComponentEntityProperties } from "../../../parsing/component-entity.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { scanLinks } from "../source/scan-links.ts";
import { scanPictures } from "../source/scan-pictures.ts";
import { withoutCode } from "../source/without-code.ts";

interface FoundComponent {
  readonly position: number;
  readonly properties: Readonly<Record<string, unknown>>;
}

const FENCE = "```";
const OPENING_FENCE = /```(\w*)\n/g;
/** What is longer is no address but the picture itself. */
const MAX_ADDRESS_CHARS = 2000;

const KINDS = {
  code: {
    entity_type: EntityType.Snippet,
    entity_subtype: "markdown-code-block",
    relationship: "code_block",
    role: "code",
  },
  image: {
    entity_type: EntityType.Image,
    entity_subtype: "markdown-image",
    relationship: "inline_media",
    role: "media",
  },
  link: {
    entity_type: EntityType.Bookmark,
    entity_subtype: "markdown-link",
    relationship: "embedded",
    role: "reference",
  },
} as const;

/** The code, pictures and web pages in a text. */
export function extractComponentEntities(body: string): ComponentEntity[] {
  const read = withoutCode(body);
  return [
    ...toEntities("code", extractCodeBlockComponents(body)),
    ...toEntities("image", extractImageComponents(read)),
    ...toEntities("link", extractLinkComponents(read)),
  ];
}

function* extractCodeBlockComponents(body: string): Generator<FoundComponent> {
  OPENING_FENCE.lastIndex = 0;
  for (let opening = OPENING_FENCE.exec(body); opening; opening = OPENING_FENCE.exec(body)) {
    const end = body.indexOf(FENCE, OPENING_FENCE.lastIndex);
    if (end < 0) break;
    yield {
      position: opening.index,
      properties: { language: opening[1] || "plaintext", is_executable: false },
    };
    OPENING_FENCE.lastIndex = end + FENCE.length;
  }
}

function* extractImageComponents(body: string): Generator<FoundComponent> {
  for (const { label, target: url, position } of scanPictures(body)) {
    const isAddress = url.length <= MAX_ADDRESS_CHARS;
    yield { position, properties: { ...(isAddress && { url }), ...(label && { alt_text: label }) } };
  }
}

function* extractLinkComponents(body: string): Generator<FoundComponent> {
  for (const { label, target: url, position } of scanLinks(body, { kind: "link", allowsBrackets: true })) {
    if (/^https?:\/\//.test(url)) yield { position, properties: { url, title: label } };
  }
}

function toEntities(kind: keyof typeof KINDS, found: Iterable<FoundComponent>): ComponentEntity[] {
  return Array.from(found, ({ position, properties }, index) => ({
    component_id: `comp_${kind}_${String(index).padStart(3, "0")}`,
    ...KINDS[kind],
    entity_properties: properties as ComponentEntityProperties,
    source: "content",
    placement: "inline",
    position_in_content: position,
  }));
}
