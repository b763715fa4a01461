/*
 * Lists the commands that have a shortcut in a dialog, group by group: first those for here, then
 * those for everywhere, and last a fixed group of keys that are no commands. The commands come
 * from the shared store, so the open list follows its changes.
 */
import { useStore } from "../bridge/store.ts";
import { Dialog } from "../primitives/dialog.tsx";
import { Shortcut } from "../primitives/shortcut.tsx";
import { type CommandGroup, commandStore, groupCommands } from "./commands.ts";
import { closePalette } from "./palette-state.ts";

/** Keys that lists and fields hear themselves. */
const READING_KEYS = [
  ["Walk through a list", "↑ ↓"],
  ["Open what is selected", "Enter"],
  ["Close or go back", "Escape"],
] as const;

/** All shortcuts that work on the current screen. */
export function ShortcutsOverview() {
  const { here, everywhere } = groupCommands(useStore(commandStore));
  // Commands are filtered before groups, since a group may lose all of its commands and would
  // leave a bare heading.
  const groups = [...here, ...everywhere]
    .map(({ title, commands }) => ({ title, commands: commands.filter(({ shortcut }) => shortcut) }))
    .filter(({ commands }) => commands.length > 0);
  // Closing passes no text, so the finder won't offer earlier text when it is next opened without
  // one.
  return (
    <Dialog title="Keyboard shortcuts" width="large" onClose={() => closePalette()}>
      <div className="gap-x-10 pb-4 sm:columns-2">
        {groups.map((group) => (
          <Group key={group.title} {...group} />
        ))}
        <Keys title="Everywhere" keys={READING_KEYS} />
      </div>
    </Dialog>
  );
}

/**
 * The assertion holds because ShortcutsOverview passes on only commands with a shortcut.
 */
const Group = ({ title, commands }: CommandGroup) => (
  <Keys title={title} keys={commands.map((command) => [command.title, command.shortcut!])} />
);

const Keys = ({
  title,
  keys,
}: {
  title: string;
  /**
   * What a key does also serves as the React key, so it must be unique within its group.
   */
  keys: readonly (readonly [what: string, keys: string])[];
}) => (
  <section className="mb-5 break-inside-avoid">
    <h3 className="mb-1 text-xs font-medium text-text-tertiary">{title}</h3>
    <dl>
      {keys.map(([what, shortcut]) => (
        <div key={what} className="flex items-center justify-between gap-4 py-1">
          <dt>{what}</dt>
          <dd>
            <Shortcut keys={shortcut} />
          </dd>
        </div>
      ))}
    </dl>
  </section>
);
