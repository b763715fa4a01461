import type { VcfContentLine, VcfParam } from "./vcf-records.ts";

const BARE_ENCODINGS: ReadonlySet<string> = new Set(["QUOTED-PRINTABLE", "BASE64", "B", "8BIT", "7BIT"]);

/** Nothing for what is no "NAME;PARAMETERS:value". */
export function parseContentLine(text: string, lineNumber: number): VcfContentLine | undefined {
  const end = findEndOfHead(text);
  if (end < 0) return undefined;
  const [first = "", ...pieces] = splitOutsideQuotes(text.slice(0, end), ";").map((piece) => piece.trim());
  if (!first) return undefined;
  const dot = first.indexOf(".");
  const nameRaw = dot > 0 ? first.slice(dot + 1) : first;
  return {
    raw: text,
    group: dot > 0 ? first.slice(0, dot) : null,
    nameRaw,
    nameCanonical: nameRaw.toUpperCase(),
    params: pieces.flatMap((piece) => parseParam(piece) ?? []),
    valueRaw: text.slice(end + 1),
    lineNumber,
  };
}

/** The first colon that is not in quotes. Without a closing quote, any will do. */
function findEndOfHead(text: string): number {
  let isQuoted = false;
  for (let index = 0; index < text.length; index++) {
    if (text[index] === '"') isQuoted = !isQuoted;
    else if (text[index] === ":" && !isQuoted) return index;
  }
  return text.indexOf(":");
}

function parseParam(text: string): VcfParam | undefined {
  if (!text) return undefined;
  const equals = text.indexOf("=");
  // Version 2.1 writes mere values.
  if (equals < 0) return param(BARE_ENCODINGS.has(text.toUpperCase()) ? "ENCODING" : "TYPE", text);
  const name = text.slice(0, equals).trim();
  return name ? param(name, text.slice(equals + 1).trim()) : undefined;
}

function param(nameRaw: string, value: string): VcfParam {
  return {
    nameRaw,
    nameCanonical: nameRaw.toUpperCase(),
    valuesRaw: splitOutsideQuotes(value, ",").map(normalizeParamValue),
    wasQuoted: value.length > 1 && value.startsWith('"') && value.endsWith('"'),
  };
}

function splitOutsideQuotes(text: string, separator: string): string[] {
  const pieces = [""];
  let isQuoted = false;
  for (const character of text) {
    if (character === '"') isQuoted = !isQuoted;
    if (character === separator && !isQuoted) pieces.push("");
    else pieces[pieces.length - 1] += character;
  }
  return pieces;
}

function normalizeParamValue(value: string): string {
  return value.trim().replace(/^"(.*)"$/s, "$1");
}

export function getFirstParamValue(params: readonly VcfParam[], name: string): string | undefined {
  return params.find(({ nameCanonical }) => nameCanonical === name)?.valuesRaw[0];
}

/** These say nothing about whose number or address it is. */
const MEANINGLESS_TYPES: ReadonlySet<string> = new Set(["pref", "internet", "voice"]);

/** Such as "home" and "fax". */
export function getTypeValues(params: readonly VcfParam[]): string[] {
  return typesOf(params).filter((type) => !MEANINGLESS_TYPES.has(type));
}

/** 1 is the most preferred. */
export function getPrefValue(params: readonly VcfParam[]): number | null {
  const number = Number.parseInt(getFirstParamValue(params, "PREF") ?? "", 10);
  if (number > 0) return number;
  return typesOf(params).includes("pref") ? 1 : null;
}

function typesOf(params: readonly VcfParam[]): string[] {
  return params
    .filter(({ nameCanonical }) => nameCanonical === "TYPE")
    .flatMap(({ valuesRaw }) => valuesRaw.flatMap((value) => value.toLowerCase().split(",")))
    .flatMap((type) => type.trim() || []);
}
