import type { Command } from "./commands.ts";
import { beginsWith, isNameOf, scoreLikeness, scoreMatch } from "./score-match.ts";

type Rankable = Pick<Command, "title" | "keywords" | "isPlace" | "isShortcutOnly">;

export interface RankedCommands<Ranked> {
  /** Somebody types their title: they stand before all that the vault holds. */
  readonly named: readonly Ranked[];
  /** Somebody has typed the whole name of a source, project or collection. */
  readonly namedPlaces: readonly Ranked[];
  readonly places: readonly Ranked[];
  readonly others: readonly Ranked[];
}

const SHOWN = 5;

/** The commands that fit what was typed, the best first. */
export function rankCommands<Ranked extends Rankable>(
  typed: string,
  commands: readonly Ranked[],
): RankedCommands<Ranked> {
  const fitting = sortByScore(commands, (command) => scoreMatch(typed, command));
  const places = fitting.filter(({ isPlace }) => isPlace);
  const rest = fitting.filter(({ isPlace }) => !isPlace);
  const isWhole = (command: Ranked) => isNameOf(typed, command);
  const isNamed = (command: Ranked) => beginsWith(typed, command);
  return {
    named: rest.filter(isNamed).slice(0, SHOWN),
    namedPlaces: places.filter(isWhole).slice(0, SHOWN),
    places: places.filter((place) => !isWhole(place)).slice(0, SHOWN),
    others: rest.filter((command) => !isNamed(command)).slice(0, SHOWN),
  };
}

/** For a slip of the pen, which only counts where nothing else fits. */
export const findSimilarCommands = <Ranked extends Rankable>(
  typed: string,
  commands: readonly Ranked[],
): readonly Ranked[] => sortByScore(commands, (command) => scoreLikeness(typed, command)).slice(0, SHOWN);

const sortByScore = <Ranked extends Rankable>(
  commands: readonly Ranked[],
  scoreOf: (command: Ranked) => number,
): Ranked[] =>
  commands
    .filter(({ isShortcutOnly }) => !isShortcutOnly)
    .map((command) => ({ command, score: scoreOf(command) }))
    .filter(({ score }) => score > 0)
    // "Import something" comes before "Import from Evernote".
    .toSorted((one, other) => other.score - one.score || countWords(one.command) - countWords(other.command))
    .map(({ command }) => command);

const countWords = ({ title }: Rankable): number => title.split(" ").length;
