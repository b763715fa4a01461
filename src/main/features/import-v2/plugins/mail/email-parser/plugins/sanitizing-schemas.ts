/*
 * Holds what each sanitizing mode lets through, every mode allowing all that the one before it
 * does and more. Attributes go by their property names in hast, such as className or colSpan, and
 * those under "*" hold for every allowed tag. The protocols limit which schemes an address in href
 * or src may have.
 */
import type { Schema } from "hast-util-sanitize";

export interface SanitizingSchema {
  readonly tagNames: string[];
  readonly attributes: NonNullable<Schema["attributes"]>;
  readonly protocols: NonNullable<Schema["protocols"]>;
}

const WEB = ["http", "https"];

const STRICT_TAGS = "p div span br strong b em i u ul ol li h1 h2 h3 h4 h5 h6 blockquote pre code hr".split(
  " ",
);
const MODERATE_TAGS =
  "a img table thead tbody tfoot tr td th dl dt dd abbr cite del ins mark q s sub sup".split(" ");
const PERMISSIVE_TAGS = "details summary figure figcaption time var kbd samp".split(" ");

const LINK_ATTRIBUTES = ["href", "rel", "target", "referrerPolicy"];
const IMAGE_ATTRIBUTES = ["src", "alt", "width", "height", "loading", "referrerPolicy"];

/**
 * Neither links nor images are among these tags, so the protocols matter once a caller brings tags
 * and attributes of its own.
 */
export const STRICT_SCHEMA: SanitizingSchema = {
  tagNames: STRICT_TAGS,
  attributes: { "*": ["id", "className"] },
  protocols: { href: [...WEB, "mailto"], src: WEB },
};

/**
 * A tel link loses its address here but keeps its element and text, as the scheme is missing
 * below.
 */
export const MODERATE_SCHEMA: SanitizingSchema = {
  tagNames: [...STRICT_TAGS, ...MODERATE_TAGS],
  attributes: {
    "*": ["id", "className", "title"],
    a: LINK_ATTRIBUTES,
    img: IMAGE_ATTRIBUTES,
    td: ["colSpan", "rowSpan", "align"],
    th: ["colSpan", "rowSpan", "align", "scope"],
    table: ["border", "cellPadding", "cellSpacing"],
  },
  protocols: { href: [...WEB, "mailto"], src: WEB },
};

/**
 * Reads the tags of the moderate schema while the module loads, so it has to stay below it.
 */
export const PERMISSIVE_SCHEMA: SanitizingSchema = {
  tagNames: [...MODERATE_SCHEMA.tagNames, ...PERMISSIVE_TAGS],
  attributes: {
    "*": ["id", "className", "title", "lang", "dir"],
    a: [...LINK_ATTRIBUTES, "hrefLang"],
    img: [...IMAGE_ATTRIBUTES, "crossOrigin"],
    td: ["colSpan", "rowSpan", "align", "vAlign"],
    th: ["colSpan", "rowSpan", "align", "vAlign", "scope"],
    table: ["border", "cellPadding", "cellSpacing", "width"],
    time: ["dateTime"],
    details: ["open"],
  },
  protocols: { href: [...WEB, "mailto", "tel"], src: WEB },
};
