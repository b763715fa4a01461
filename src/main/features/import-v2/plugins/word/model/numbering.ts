import { readXmlElements } from "../xml/read-xml-elements.ts";
import { childOf, elementsOf, findElement, settingOf, type XmlElement } from "../xml/xml-element.ts";
import { formatNumber } from "./format-number.ts";
import type { WordListInfo } from "./word-document-ast.ts";

interface ListLevel {
  readonly format: string;
  readonly start?: number;
  /** How its numbers are shown: in "%1.%2", the signs stand for those of the first two levels. */
  readonly pattern: string;
  /** Shows the numbers of other levels as digits. */
  readonly isLegal: boolean;
}

interface WordList {
  /** Lists of one kind go on with each other's numbers. */
  readonly kind: string;
  readonly levels: ReadonlyMap<number, ListLevel>;
  /** Where the list itself begins to count anew. */
  readonly restarts: ReadonlyMap<number, number>;
}

/** Word has nine. */
const MAX_LEVEL = 8;
const MEANINGFUL_BULLET = /^[\s☐☑☒]*$/;

export type NumberingTable = ReadonlyMap<number, WordList>;

export function parseNumbering(xml = ""): NumberingTable {
  const elements = readXmlElements(xml, ["abstractNum", "num"]);
  const kinds = elements.filter(({ name }) => name === "abstractNum");
  const byId = new Map(kinds.map((kind) => [kind.attributes.abstractNumId, kind]));
  const byStyle = new Map(kinds.map((kind) => [settingOf(kind, "styleLink"), kind]));
  const lists = new Map<number, WordList>();
  for (const element of elements) {
    const listId = wholeNumber(element.attributes.numId);
    const named = byId.get(settingOf(element, "abstractNumId"));
    if (element.name !== "num" || listId === undefined || !named) continue;
    const kind = byStyle.get(settingOf(named, "numStyleLink") || "\0") ?? named;
    const overrides = [...elementsOf(element)].filter(({ name }) => name === "lvlOverride");
    lists.set(listId, {
      kind: kind.attributes.abstractNumId ?? "",
      levels: new Map([...levelsOf(kind), ...overrides.flatMap(levelsOf)]),
      restarts: new Map(
        overrides.flatMap((override) => {
          const start = wholeNumber(settingOf(override, "startOverride"));
          return start === undefined ? [] : [[wholeNumber(override.attributes.ilvl) ?? 0, start] as const];
        }),
      ),
    });
  }
  return lists;
}

function levelsOf(element: XmlElement): (readonly [number, ListLevel])[] {
  const levels = [...elementsOf(element)].filter(({ name }) => name === "lvl");
  return levels.map((level) => {
    const start = wholeNumber(settingOf(level, "start"));
    const definition = {
      // Newer formats stand beside older ones.
      format: findElement(level, "numFmt")?.attributes.val ?? "",
      ...(start !== undefined && { start }),
      pattern: settingOf(level, "lvlText"),
      isLegal: childOf(level, "isLgl") !== undefined,
    };
    return [wholeNumber(level.attributes.ilvl) ?? 0, definition] as const;
  });
}

/** Counts the items of a document's lists as Word does: whatever stands between two items, the second one goes on. */
export class ListCounter {
  readonly #lists: NumberingTable;
  readonly #counts = new Map<string, number[]>();
  readonly #begun = new Set<number>();

  constructor(lists: NumberingTable) {
    this.#lists = lists;
  }

  /** Of a paragraph's numbering properties. A list with the number 0 takes away that of the style. */
  extractListInfo(properties: XmlElement | undefined): WordListInfo | undefined {
    const listId = wholeNumber(settingOf(properties, "numId"));
    if (!listId) return undefined;
    const level = Math.min(MAX_LEVEL, wholeNumber(settingOf(properties, "ilvl")) ?? 0);
    const list = this.#lists.get(listId);
    const definition = list?.levels.get(level);
    const { format = "", start } = definition ?? {};
    const order = this.#count(listId, level);
    const isNumber = format !== "" && format !== "bullet";
    return {
      listId,
      level,
      markerType: isNumber ? "number" : format === "bullet" ? "bullet" : "unknown",
      ...(start !== undefined && { start }),
      ...(format && { format }),
      order,
      ...(isNumber && { label: this.#labelOf(list!, level) }),
      // Boxes to tick, and the lack of any sign, tell something; other bullets look alike.
      ...(format === "bullet" &&
        MEANINGFUL_BULLET.test(definition!.pattern) && { label: definition!.pattern.trim() }),
    };
  }

  #count(listId: number, level: number): number {
    const { kind = `\0${listId}`, levels, restarts } = this.#lists.get(listId) ?? {};
    const counts = this.#counts.get(kind) ?? [];
    this.#counts.set(kind, counts);
    if (!this.#begun.has(listId)) for (const restarted of restarts?.keys() ?? []) delete counts[restarted];
    this.#begun.add(listId);
    const startOf = (place: number) => restarts?.get(place) ?? levels?.get(place)?.start ?? 1;
    // A level that was left out has begun all the same.
    for (let above = 0; above < level; above += 1) counts[above] ??= startOf(above);
    const before = counts[level];
    const order = before === undefined ? startOf(level) : before + 1;
    counts[level] = order;
    counts.length = level + 1;
    return order;
  }

  #labelOf({ kind, levels }: WordList, level: number): string {
    const counts = this.#counts.get(kind)!;
    const { pattern, isLegal } = levels.get(level)!;
    return pattern.replace(/%(\d)/g, (_, digit: string) => {
      const index = Number(digit) - 1;
      const { format = "decimal" } = levels.get(index) ?? {};
      return formatNumber(counts[index] ?? 1, isLegal ? "decimal" : format);
    });
  }
}

export function wholeNumber(text: string | undefined): number | undefined {
  return text && /^\s*[+-]?\d+\s*$/.test(text) ? Number(text) : undefined;
}
