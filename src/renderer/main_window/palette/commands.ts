import type { LucideIcon } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { Store } from "../bridge/store.ts";

/** Something that the user can do from the palette, and by a shortcut if it has one. */
export interface Command {
  readonly id: string;
  /** Enter runs the command for who types its beginning. Other words only list it. */
  readonly title: string;
  /** The heading under which the palette lists it. */
  readonly group: string;
  readonly icon?: LucideIcon;
  /** Further words by which it is found. */
  readonly keywords?: string;
  /** Such as "Mod+Shift+I"; `Mod` is the control key, or the command key of a Mac. */
  readonly shortcut?: string;
  /** The palette doesn't offer it, since it is open already. */
  readonly isShortcutOnly?: true;
  /** A source, project or collection, which is called by its name. */
  readonly isPlace?: true;
  readonly run: () => void;
}

type CommandsByOwner = ReadonlyMap<object, readonly Command[]>;

export const commandStore = new Store<CommandsByOwner>(new Map());

/** Offers these commands while the component is shown. `run` always acts on its latest state. */
export function useCommands(commands: readonly Command[]): void {
  const run = useEffectEvent((id: string) => commands.find((command) => command.id === id)?.run());
  const signature = JSON.stringify(commands);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the signature stands for the commands
  useEffect(() => {
    const owner = {};
    const offered = commands.map((command) => ({ ...command, run: () => run(command.id) }));
    commandStore.set((owners) => new Map(owners).set(owner, offered));
    return () =>
      commandStore.set((owners) => new Map([...owners].filter(([registered]) => registered !== owner)));
  }, [signature]);
}

/** What can be done now. A screen's own command hides one of the frame's that has the same shortcut. */
export function listCommands(owners: CommandsByOwner): readonly Command[] {
  const commands = [...owners.values()].flat();
  const byShortcut = new Map(commands.map((command) => [command.shortcut, command]));
  return commands.filter((command) => !command.shortcut || byShortcut.get(command.shortcut) === command);
}

/** The groups whose commands are there on every screen. */
const EVERYWHERE: readonly string[] = [
  "Go to",
  "Actions",
  "Sources",
  "Projects",
  "Collections",
  "Vaults",
  "Settings",
  "Window",
];

export interface CommandGroup {
  readonly title: string;
  readonly commands: readonly Command[];
}

/** What belongs to the current screen, and what can be done on all of them. */
export function groupCommands(owners: CommandsByOwner): Record<"here" | "everywhere", CommandGroup[]> {
  const groups = Map.groupBy(listCommands(owners), ({ group }) => group);
  const here = [...groups.keys()].filter((title) => !EVERYWHERE.includes(title));
  const toGroups = (titles: readonly string[]) =>
    titles.flatMap((title) => ({ title, commands: groups.get(title) ?? [] }));
  return { here: toGroups(here), everywhere: toGroups(EVERYWHERE) };
}
