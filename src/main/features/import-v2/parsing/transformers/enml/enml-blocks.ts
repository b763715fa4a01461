/*
 * Turns the block elements of Evernote notes into annotations: text, lists, tables, pictures,
 * attached files and encrypted parts. Each class names the elements it accepts, compared without
 * regard to case, and may read attributes from the node. The module source-documents.ts registers
 * all exports found here through Object.values, so whatever is exported must be a transformer, and
 * helpers stay private. That call lists exports by name, not in the order written here, so the
 * classes must not depend on their place to share an element.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import { attributeOf, classOf, type EnmlElement, isEnmlElement, leadingInteger } from "./enml-element.ts";
import { parseDimensionAttribute, parseImageStyle } from "./parse-image-style.ts";

const CHECKED_STATE = /--en-checked\s*:\s*(true|false)/i;
const CODE_LANGUAGE = /language-(\w+)/;

export class EnmlParagraph_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.PARAGRAPH,
  accepts: isEnmlElement("p", "div"),
}) {}

export class EnmlHeading_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.HEADING,
  accepts: isEnmlElement("h1", "h2", "h3", "h4", "h5", "h6"),
  // The second character is the level: "h3" and "H3" both give 3. It is a digit for each accepted
  // name.
  attributes: ({ name }) => ({ level: Number(name![1]) }),
}) {}

export class EnmlBlockquote_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.BLOCKQUOTE,
  accepts: isEnmlElement("blockquote"),
}) {}

export class EnmlBulletList_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.BULLET_LIST,
  accepts: isEnmlElement("ul"),
}) {}

export class EnmlOrderedList_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.ORDERED_LIST,
  accepts: isEnmlElement("ol"),
  attributes: (node) => {
    // Absent, empty and "0" all give 1, "4" gives 4, and text without a leading number gives null.
    const start = attributeOf(node, "start");
    return { start: start && start !== "0" ? leadingInteger(start) : 1 };
  },
}) {}

export class EnmlListItem_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.LIST_ITEM,
  accepts: isEnmlElement("li"),
  attributes: (node) => {
    // Without the property, exec gives null, the empty list stands in and the item is a plain
    // bullet. "--en-checked: TRUE" gives a ticked box, as case is ignored.
    const [, state] = CHECKED_STATE.exec(attributeOf(node, "style") ?? "") ?? [];
    return state === undefined
      ? { markerType: "bullet" }
      : { markerType: "checkbox", isChecked: state.toLowerCase() === "true" };
  },
}) {}

export class EnmlCodeBlock_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.CODE_BLOCK,
  accepts: isEnmlElement("pre"),
  attributes: (node) => {
    // The class of the pre element goes before that of its first direct code child; a code element
    // deeper down isn't found.
    const code = node.children?.find(isEnmlElement("code"));
    return { language: languageOf(node) ?? (code && languageOf(code)) };
  },
}) {}

export class EnmlTable_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE,
  accepts: isEnmlElement("table"),
}) {}

export class EnmlTableRow_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE_ROW,
  accepts: isEnmlElement("tr"),
}) {}

export class EnmlTableCell_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.TABLE_CELL,
  accepts: isEnmlElement("td", "th"),
  attributes: ({ name, attributes = {} }) => ({
    isHeader: name!.toLowerCase() === "th",
    colSpan: spanOf(attributes.colSpan),
    rowSpan: spanOf(attributes.rowSpan),
  }),
}) {}

export class EnmlHorizontalRule_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.HORIZONTAL_RULE,
  accepts: isEnmlElement("hr"),
}) {}

export class EnmlImage_Block extends blockAnnotation({
  type: "image",
  accepts: isEnmlElement("img"),
  attributes: (node) => {
    // Sizes in the style win over the attributes: "width: 1in" gives 96 even beside a width
    // attribute of 9. A height of "20%" stays undefined, since it can't be told in pixels.
    const { width, height, borderRadius } = parseImageStyle(attributeOf(node, "style"));
    return {
      src: attributeOf(node, "src") ?? "",
      alt: attributeOf(node, "alt"),
      title: attributeOf(node, "title"),
      width: width ?? parseDimensionAttribute(node.attributes?.width),
      height: height ?? parseDimensionAttribute(node.attributes?.height),
      borderRadius,
    };
  },
}) {}

/** Older notes have boxes in the middle of their text. */
export class EnmlTodo_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.LIST_ITEM,
  isCustom: true,
  accepts: isEnmlElement("en-todo"),
  attributes: (node) => ({ markerType: "checkbox", isChecked: attributeOf(node, "checked") === "true" }),
}) {}

interface MediaNode extends EnmlElement {
  /** The file that the note shows, where that is known. */
  readonly resource?: { readonly data?: Readonly<Record<"width" | "height" | "fileName", unknown>> };
}

const isMediaElement = isEnmlElement("en-media");

export class EvernoteMedia_Block extends blockAnnotation({
  type: "evernote_media",
  isCustom: true,
  accepts: (node: MediaNode) => node.type === "enMedia" || isMediaElement(node),
  attributes: (node) => {
    // This type is the element's attribute, not the node's own type, which the next line tests.
    const file = { hash: attributeOf(node, "hash"), type: attributeOf(node, "type") };
    if (node.type === "enMedia") {
      const { width, height, fileName: filename } = node.resource?.data ?? {};
      return { ...file, width, height, filename };
    }
    const sizeOf = (name: string) => {
      const size = attributeOf(node, name);
      // "640px" gives 640, absent or empty gives undefined, and text without a leading number
      // gives null.
      return size ? leadingInteger(size) : undefined;
    };
    return { ...file, width: sizeOf("width"), height: sizeOf("height") };
  },
}) {}

export class EvernoteCrypt_Block extends blockAnnotation({
  type: "evernote_crypt",
  isCustom: true,
  accepts: isEnmlElement("en-crypt"),
  attributes: (node) => ({ hint: attributeOf(node, "hint") }),
}) {}

function languageOf(node: EnmlElement): string | undefined {
  return CODE_LANGUAGE.exec(classOf(node) ?? "")?.[1];
}

/** How many columns or rows a cell covers, if it is more than one. */
function spanOf(value: unknown): number | undefined {
  // An absent or unreadable value becomes NaN, which is not above 1, so it gives undefined just as
  // 1 does.
  const count = Number(value);
  return count > 1 ? count : undefined;
}
