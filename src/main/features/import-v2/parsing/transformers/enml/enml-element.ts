import type { SyntaxNode } from "../../syntax-node.ts";

/** An element of a note's markup, with its attributes as the HTML parser gives them. */
export interface EnmlElement extends SyntaxNode {
  readonly name?: string;
  readonly attributes?: Readonly<Record<string, unknown>>;
  readonly children?: readonly EnmlElement[];
}

/** The names are in lower case. */
export function isEnmlElement(...names: readonly string[]): (node: EnmlElement) => boolean {
  return ({ type, name }) =>
    type === "enmlElement" && name !== undefined && names.includes(name.toLowerCase());
}

/** Undefined for what the element doesn't say. */
export function attributeOf({ attributes }: EnmlElement, name: string): string | undefined {
  const value = attributes?.[name];
  return value == null ? undefined : String(value);
}

export const classOf = (node: EnmlElement): string | undefined =>
  attributeOf(node, "class") || attributeOf(node, "className") || undefined;

/** The whole number with which a text begins; null when it begins with anything else. */
export function leadingInteger(text: string): number | null {
  const number = Number.parseInt(text, 10);
  return Number.isNaN(number) ? null : number;
}
