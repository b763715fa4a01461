/*
 * Writes nodes of a note's tree as ENML text. `serializeNode` picks a writer by node type, and
 * writers of nodes with children come back to it through `serializeChildren`. The options go down
 * unchanged, so a node in `blockBoundaries` is left out at whatever depth it stands. Block ids are
 * made from this text, so a change to the output changes the ids as well.
 */
import type {
  EnCrypt,
  EnMedia,
  EnmlElement,
  EnmlNode,
  EnmlRoot,
  EnTaskGroup,
  EnTaskItem,
} from "../enml-node.ts";
import { VOID_ELEMENTS } from "../enml-vocabulary.ts";

export interface SerializeOptions {
  /** Nodes to leave out, since other blocks hold them. */
  readonly blockBoundaries?: ReadonlySet<EnmlNode>;
}

const ESCAPES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** Writes a part of a note's body as Evernote writes it. */
export function serializeNode(node: EnmlNode, options: SerializeOptions = {}): string {
  switch (node.type) {
    case "enmlRoot":
      return serializeRoot(node, options);
    case "enmlElement":
      return serializeElement(node, options);
    case "enmlText":
      return escapeXml(node.value);
    case "enmlComment":
      return `<!--${node.value}-->`;
    case "enMedia":
      return serializeEnMedia(node);
    case "enTodo":
      return serializeEnTodo(node.checked);
    case "enCrypt":
      return serializeEnCrypt(node);
    case "enTaskGroup":
      return serializeTaskGroup(node, options);
    case "enTaskItem":
      return serializeTaskItem(node, options);
  }
}

function serializeRoot({ attributes = {}, children }: EnmlRoot, options: SerializeOptions): string {
  return `<en-note${serializeAttributes(attributes)}>${serializeChildren(children, options)}</en-note>`;
}

export function serializeElement(
  { name, attributes = {}, children }: EnmlElement,
  options: SerializeOptions = {},
): string {
  const start = `<${name}${serializeAttributes(attributes)}`;
  // Both conditions count: a childless br closes itself, while an empty div gets a start and an
  // end tag.
  return children.length === 0 && VOID_ELEMENTS.has(name)
    ? `${start}/>`
    : `${start}>${serializeChildren(children, options)}</${name}>`;
}

export function serializeEnMedia({ attributes }: EnMedia): string {
  // Naming the attributes fixes their order, whatever it was in the note. `border` isn't among
  // them.
  const { type, hash, width, height, align, alt, style } = attributes;
  // Drops empty texts and a width or height of 0, as well as what is undefined.
  const given = Object.entries({ type, hash, width, height, align, alt, style }).filter(([, value]) => value);
  return `<en-media${serializeAttributes(Object.fromEntries(given))}/>`;
}

const serializeEnTodo = (isChecked: boolean): string => `<en-todo checked="${isChecked}"/>`;

function serializeEnCrypt({ value, cipher, length, hint }: EnCrypt): string {
  const attributes = { ...(hint && { hint }), cipher, length };
  return `<en-crypt${serializeAttributes(attributes)}>${escapeXml(value)}</en-crypt>`;
}

// The id consists of digits, letters and hyphens.
function serializeTaskGroup({ groupId, children }: EnTaskGroup, options: SerializeOptions): string {
  const id = groupId ? ` data-task-group="${groupId}"` : "";
  return `<div${id}>${serializeChildren(children, options)}</div>`;
}

function serializeTaskItem({ attributes, children }: EnTaskItem, options: SerializeOptions): string {
  const { checked } = attributes;
  // The state is written twice, on the div and as a checkbox in front of the text.
  return `<div data-task="${checked}">${serializeEnTodo(checked)}${serializeChildren(children, options)}</div>`;
}

function serializeChildren(children: readonly EnmlNode[], options: SerializeOptions): string {
  let text = "";
  for (const child of children) {
    // Compared by identity, so a copy of a boundary node would be written.
    if (!options.blockBoundaries?.has(child)) text += serializeNode(child, options);
  }
  return text;
}

/**
 * An undefined value would be written as the word "undefined", so callers leave such attributes
 * out beforehand.
 */
function serializeAttributes(attributes: object): string {
  return Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${escapeXml(String(value))}"`)
    .join("");
}

/**
 * A single pass, so the ampersand of an escape that was just put in isn't escaped again.
 */
const escapeXml = (text: string): string => text.replace(/[&<>"]/g, (character) => ESCAPES[character]!);
