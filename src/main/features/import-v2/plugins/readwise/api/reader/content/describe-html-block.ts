import type { Element, Nodes, Properties } from "hast";
import { EntityType } from "../../../../../shared/vocabulary/entity-type.ts";
import {
  DEFAULT_PROPERTY_FLAGS,
  type PropertyFlags,
} from "../../../../../shared/vocabulary/property-flags.ts";
import { DocumentShapes, type Shape } from "../../../../../shared/vocabulary/shapes.ts";
import { CODE_TAGS, MAX_TRAVERSAL_DEPTH, tagOf, textOf } from "./html-elements.ts";

const { item } = DocumentShapes;

const TAG_VARIANT_MAP: Readonly<Record<string, string>> = {
  h1: "heading",
  h2: "heading",
  h3: "heading",
  h4: "heading",
  h5: "heading",
  h6: "heading",
  ul: "list",
  ol: "list",
  dl: "list",
  pre: "code",
  blockquote: "quote",
  table: "table",
  hr: "divider",
  img: "image",
  picture: "image",
  figure: "image",
  figcaption: "caption",
  video: "video",
  iframe: "video",
  audio: "audio",
};
const SHAPES: Readonly<Record<string, Shape>> = {
  ul: item.listItem(),
  ol: item.listItem(),
  pre: item.codeBlock(),
  blockquote: item.blockquote(),
  table: ["document", "item", "table"],
  hr: ["document", "item", "divider"],
  img: ["document", "item", "image"],
};
const SHAPE_MODIFIERS = [
  ["hasImage", "with-image"],
  ["hasVideo", "with-video"],
  ["hasAudio", "with-audio"],
  ["hasLink", "with-link"],
] as const;
const HEADING = /^h([1-6])$/;

const SAFE_ATTRIBUTE_KEYS = ["id", "lang", "dir", "href", "src", "alt", "title", "cite", "width", "height"];
const MAX_ATTRIBUTE_VALUE_LENGTH = 500;

/** The nodes that are left out have blocks of their own. */
export function extractHtmlContentBlockEntity(
  element: Element,
  created: Date,
  leftOut: ReadonlySet<Nodes> = new Set(),
) {
  const tag = tagOf(element);
  const propertyFlags = { ...DEFAULT_PROPERTY_FLAGS };
  scanNode(element, propertyFlags);
  const depth = levelOf(tag);
  return {
    // By these a long text gets its outline.
    ...(depth && { blockType: "heading", depth }),
    entity: {
      type: EntityType.Note,
      subtype: "block",
      variant: TAG_VARIANT_MAP[tag] ?? "paragraph",
      properties: buildEntityProperties(element, created, leftOut),
    },
    shape: appendShapeModifiers(buildBaseShape(tag), propertyFlags, tag),
    propertyFlags,
  };
}

const levelOf = (tag: string): number => Number(HEADING.exec(tag)?.[1] ?? 0);

function buildEntityProperties(element: Element, created: Date, leftOut: ReadonlySet<Nodes>) {
  const tag = tagOf(element);
  const text = textOf(element, leftOut);
  const level = levelOf(tag);
  const isList = tag === "ul" || tag === "ol";
  return {
    platform: "readwise-reader",
    content_type: tag,
    created_at: created.toISOString().replace(/\.\d+Z$/, "Z"),
    word_count: text.match(/\S+/g)?.length ?? 0,
    ...(level && { heading_level: level, title: text.trim() }),
    ...(isList && {
      list_type: tag === "ol" ? "ordered" : "unordered",
      item_count: element.children.filter((child) => tagOf(child) === "li").length,
    }),
  };
}

function buildBaseShape(tag: string): Shape {
  return HEADING.test(tag) ? item.heading() : (SHAPES[tag] ?? item.paragraph());
}

function appendShapeModifiers(shape: Shape, flags: PropertyFlags, tag: string): Shape {
  if (tag === "img") return [...shape];
  return [...shape, ...SHAPE_MODIFIERS.flatMap(([flag, modifier]) => (flags[flag] ? [modifier] : []))];
}

export function scanNode(node: Nodes, flags: PropertyFlags, depth = 0): void {
  if (node.type !== "element" || depth > MAX_TRAVERSAL_DEPTH.flags) return;
  const { tagName, properties, children } = node;
  if (tagName === "img") flags.hasImage = true;
  else if (tagName === "video") flags.hasVideo = true;
  else if (tagName === "audio") flags.hasAudio = true;
  else if (tagName === "a" && properties.href) flags.hasLink = true;
  else if (CODE_TAGS.has(tagName)) flags.hasCodeBlock = true;
  else if (tagName === "embed" || tagName === "object") {
    flags.hasDocument ||= typeof properties.type === "string" && properties.type.includes("pdf");
  }
  for (const child of children) scanNode(child, flags, depth + 1);
}

export function sanitizeAttributes(properties: Properties = {}): Properties {
  const kept = SAFE_ATTRIBUTE_KEYS.flatMap((name) => {
    const value = properties[name];
    if (value === undefined || typeof value === "function") return [];
    return [[name, typeof value === "string" ? value.slice(0, MAX_ATTRIBUTE_VALUE_LENGTH) : value] as const];
  });
  return Object.fromEntries(kept);
}
