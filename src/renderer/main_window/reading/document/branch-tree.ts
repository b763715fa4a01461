import type { DocumentRow } from "./document-row.ts";

/** Where a conversation goes on in several ways: a question was edited, or an answer given anew. */
export interface Fork {
  readonly kind: "question" | "answer";
  /** The turns with which the branches begin, oldest first. */
  readonly turns: readonly number[];
  /** The one whose branch is shown. */
  readonly shown: number;
}

/** What somebody reads who follows one branch at each fork. */
export interface BranchPath {
  /** The turns of all other branches. */
  readonly hidden: ReadonlySet<number>;
  /** By the turn with which the shown branch begins. */
  readonly forks: ReadonlyMap<number, Fork>;
}

/** The branch that is to be shown at a fork, by the oldest turn there. */
export type BranchChoices = ReadonlyMap<number, number>;

type Kind = Fork["kind"] | null;

/** What begins the conversation follows this. */
const BEGINNING = -1;

/** The turns of a conversation as they follow each other, rather than in the order of their times. */
export class BranchTree {
  readonly #ids: readonly number[];
  readonly #kinds: readonly Kind[];
  /** The place of the turn that each one follows. */
  readonly #parents: readonly number[];
  /** All that the beginning leads to, each turn after the one that it follows. */
  readonly #order: number[];
  /** The alternatives to a turn, itself included. */
  readonly #alternatives = new Map<number, readonly number[]>();
  /** The last turn of all that follow one. */
  readonly #latest: number[];

  constructor(turns: readonly DocumentRow[]) {
    this.#ids = turns.map(({ id }) => id);
    this.#parents = findParents(turns);
    this.#latest = [...turns.keys()];
    const children = Map.groupBy(turns.keys(), (index) => this.#parents[index]!);
    this.#order = [...(children.get(BEGINNING) ?? [])];
    for (const index of this.#order) this.#order.push(...(children.get(index) ?? []));

    const own = turns.map(kindOf);
    // Before an answer somebody may have thought or searched.
    const kinds = [...own];
    for (const index of this.#order.toReversed()) {
      const parent = this.#parents[index]!;
      if (parent === BEGINNING) continue;
      if (own[parent] === "question" && isReply(turns[index]!)) {
        // Stopped before it came to an answer, it is shown only to who looks for it.
        if (!kinds[index]) this.#latest[index] = BEGINNING;
        kinds[index] = "answer";
      }
      kinds[parent] ??= kinds[index]!;
      this.#latest[parent] = Math.max(this.#latest[parent]!, this.#latest[index]!);
    }
    this.#kinds = kinds;
    for (const [parent, siblings] of children) {
      // One request may bring several results.
      const isAlternative = (index: number) => !turns[index]!.message?.isResult || own[parent] === "question";
      const groups = Map.groupBy(siblings.filter(isAlternative), (index) => kinds[index]!);
      for (const [kind, group] of groups) {
        if (kind && group.length > 1) for (const index of group) this.#alternatives.set(index, group);
      }
    }
  }

  get hasForks(): boolean {
    return this.#alternatives.size > 0;
  }

  /** Where nothing was chosen, the newest turn decides. */
  findPath(choices: BranchChoices): BranchPath {
    const hidden = new Set<number>();
    const forks = new Map<number, Fork>();
    for (const index of this.#order) {
      const id = this.#ids[index]!;
      const group = this.#alternatives.get(index);
      const shown = group && this.#choose(group, choices);
      if (hidden.has(this.#ids[this.#parents[index]!]!) || (group && shown !== id)) hidden.add(id);
      else if (group) {
        forks.set(id, { kind: this.#kinds[index]!, turns: group.map((turn) => this.#ids[turn]!), shown: id });
      }
    }
    return { hidden, forks };
  }

  /** The same choices, but for those that would hide a turn. */
  chooseFor(id: number, choices: BranchChoices): BranchChoices {
    const changed = new Map(choices);
    let index = this.#order.find((place) => this.#ids[place] === id) ?? BEGINNING;
    for (; index !== BEGINNING; index = this.#parents[index]!) {
      const group = this.#alternatives.get(index);
      if (group) changed.set(this.#ids[group[0]!]!, this.#ids[index]!);
    }
    return changed;
  }

  #choose(group: readonly number[], choices: BranchChoices): number {
    const chosen = choices.get(this.#ids[group[0]!]!);
    const index =
      group.find((turn) => this.#ids[turn] === chosen) ??
      group.reduce((best, turn) => (this.#latest[turn]! >= this.#latest[best]! ? turn : best));
    return this.#ids[index]!;
  }
}

function findParents(turns: readonly DocumentRow[]): number[] {
  const places = new Map(turns.map(({ message }, index) => [message?.id, index]));
  const parents = turns.map(({ message }, index) => {
    if (message?.parent === null) return BEGINNING;
    return (message?.parent === undefined ? undefined : places.get(message.parent)) ?? index - 1;
  });
  // A branch begins where its reader sees who speaks: there he finds the others.
  return parents.map((parent) => {
    const passed = new Set<number>();
    let place = parent;
    while (place !== BEGINNING && !isSaid(turns[place]!) && !passed.has(place)) {
      passed.add(place);
      place = parents[place]!;
    }
    return place;
  });
}

const isSaid = ({ speaker, hasText, attachments }: DocumentRow): boolean =>
  speaker !== null && (hasText || attachments.length > 0);

function isReply(turn: DocumentRow): boolean {
  return turn.speaker?.side === "assistant" && !turn.message?.isResult && isSaid(turn);
}

/** Nothing for what nobody takes for a question or an answer. */
function kindOf(turn: DocumentRow): Kind {
  if (turn.aside !== null || !isSaid(turn)) return null;
  return turn.speaker?.side === "self" ? "question" : "answer";
}
