/*
 * Defines the tree of a note's body and the functions that make its nodes. The `type` field tells
 * the kinds apart, so code can switch on it. The makers leave out optional fields that weren't
 * given instead of setting them to undefined, which keeps them out of the JSON and the ENML
 * written from the tree. Nodes are mostly read-only, but arrays of children, the text of an
 * `EnCrypt` and the resource of an `EnMedia` can still be filled in after a node is made.
 */
import type { EnexTask } from "../enex/enex-note.ts";

/** The body of a note. */
export interface EnmlRoot {
  readonly type: "enmlRoot";
  readonly attributes?: EnmlRootAttributes;
  readonly children: EnmlNode[];
}

export interface EnmlRootAttributes {
  readonly style?: string;
  readonly bgcolor?: string;
  readonly text?: string;
  readonly lang?: string;
  readonly dir?: "ltr" | "rtl";
}

export interface EnmlElement {
  readonly type: "enmlElement";
  /** In lower case. */
  readonly name: string;
  /**
   * Left out by `createEnmlElement` if there are none, so readers must allow for its absence.
   */
  readonly attributes?: Readonly<Record<string, string>>;
  readonly children: EnmlNode[];
}

export interface EnmlText {
  readonly type: "enmlText";
  /**
   * The characters themselves, not their escapes: an escaped ampersand in a note is a plain one
   * here, and is escaped again when written.
   */
  readonly value: string;
}

export interface EnmlComment {
  readonly type: "enmlComment";
  /**
   * Without the delimiters, which the serializer puts around it.
   */
  readonly value: string;
}

/** An attachment that the note shows. */
export interface EnMedia {
  readonly type: "enMedia";
  readonly attributes: EnMediaAttributes;
  /** What is known of the attachment, once it is found among those of the note. */
  resource?: {
    readonly data: {
      readonly mime: string;
      readonly width?: number;
      readonly height?: number;
      readonly fileName?: string;
    };
  };
}

export interface EnMediaAttributes {
  /** MD5 of the attachment's bytes. */
  readonly hash: string;
  readonly type: string;
  readonly width?: number;
  readonly height?: number;
  readonly align?: "left" | "center" | "right";
  readonly alt?: string;
  readonly border?: number;
  readonly style?: string;
}

/** A checkbox. */
export interface EnTodo {
  readonly type: "enTodo";
  readonly checked: boolean;
}

/** Text that only its owner's passphrase opens. */
export interface EnCrypt {
  readonly type: "enCrypt";
  /**
   * Still encrypted. It can be set later because `createSpecialNode` makes the node from the
   * attributes alone, with an empty text.
   */
  value: string;
  readonly cipher: "AES" | "RC2";
  /** Of the key, in bits. */
  readonly length: number;
  readonly hint?: string;
}

export interface EnTaskGroup {
  readonly type: "enTaskGroup";
  /**
   * Written as `data-task-group` if there is one.
   */
  readonly groupId?: string;
  readonly children: EnTaskItem[];
}

export interface EnTaskItem {
  readonly type: "enTaskItem";
  readonly attributes: { readonly checked: boolean };
  /** Absent for a mere checkbox. */
  readonly taskData?: EnexTask;
  readonly children: EnmlNode[];
}

/**
 * A new kind of node also needs a case in `serializeNode`.
 */
export type EnmlNode =
  EnmlRoot | EnmlElement | EnmlText | EnmlComment | EnMedia | EnTodo | EnCrypt | EnTaskGroup | EnTaskItem;

/**
 * Nodes that can't have children give an empty list, so a walk over the tree needs no case for
 * them.
 */
export const childrenOf = (node: EnmlNode): readonly EnmlNode[] => ("children" in node ? node.children : []);

/**
 * Only for ordinary elements: the root and media may have a style too, but give an empty text
 * here.
 */
export const styleOf = (node: EnmlNode): string =>
  (node.type === "enmlElement" && node.attributes?.style) || "";

export function createEnmlRoot({
  children = [],
  ...attributes
}: EnmlRootAttributes & { readonly children?: EnmlNode[] } = {}): EnmlRoot {
  // Drops empty texts along with undefined. With only `bgcolor` given, the attributes are just
  // that one; with none, the field is absent.
  const given = Object.entries(attributes).filter(([, value]) => value);
  return { type: "enmlRoot", ...(given.length > 0 && { attributes: Object.fromEntries(given) }), children };
}

export function createEnmlElement(
  name: string,
  children: EnmlNode[] = [],
  attributes: Readonly<Record<string, string>> = {},
): EnmlElement {
  return { type: "enmlElement", name, ...(Object.keys(attributes).length > 0 && { attributes }), children };
}

export const createEnmlText = (value: string): EnmlText => ({ type: "enmlText", value });

export const createEnmlComment = (value: string): EnmlComment => ({ type: "enmlComment", value });

/**
 * Unlike the root's, only undefined attributes are dropped here: a width of 0 or an empty `alt`
 * stays in the node, and is left out when it is written.
 */
export function createEnMedia({ hash, type, ...optional }: EnMediaAttributes): EnMedia {
  const given = Object.entries(optional).filter(([, value]) => value !== undefined);
  return { type: "enMedia", attributes: { hash, type, ...Object.fromEntries(given) } };
}

export const createEnTodo = (checked: boolean): EnTodo => ({ type: "enTodo", checked });

/**
 * An empty hint is kept in the node, though the serializer doesn't write it.
 */
export function createEnCrypt({ hint, ...fields }: Omit<EnCrypt, "type">): EnCrypt {
  return { type: "enCrypt", ...fields, ...(hint !== undefined && { hint }) };
}

export function createEnTaskGroup(groupId: string | undefined, children: EnTaskItem[]): EnTaskGroup {
  return { type: "enTaskGroup", ...(groupId !== undefined && { groupId }), children };
}

/**
 * `taskData` is what sets a task of the note apart from a checkbox.
 */
export function createEnTaskItem(checked: boolean, children: EnmlNode[], taskData?: EnexTask): EnTaskItem {
  return { type: "enTaskItem", attributes: { checked }, ...(taskData && { taskData }), children };
}
