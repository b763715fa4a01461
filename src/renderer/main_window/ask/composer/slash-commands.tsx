/*
 * Matches typed text against slash commands and draws the matches as a listbox. The component
 * holds no state: the current index comes from outside, and a command runs as soon as the mouse is
 * pressed on it.
 */
import { cx } from "../../primitives/cx.ts";

export interface SlashCommand {
  readonly name: string;
  readonly does: string;
  readonly run: () => void;
}

/** Those that may be meant by what is typed: a slash, and the beginning of a name. */
export function findCommands(text: string, commands: readonly SlashCommand[]): readonly SlashCommand[] {
  // "/Mo" yields "mo" and a bare "/" yields "", which every name starts with. "/move it" yields
  // undefined, as only white space may follow the name. Names have to be in lower case, because
  // only the typed part is lowered.
  const typed = /^\/(\w*)\s*$/.exec(text)?.[1];
  return typed === undefined ? [] : commands.filter(({ name }) => name.startsWith(typed.toLowerCase()));
}

interface CommandListProps {
  readonly id: string;
  readonly commands: readonly SlashCommand[];
  readonly current: number;
}

export const optionId = (listId: string, index: number): string => `${listId}-${index}`;

/** Stands above the field, which keeps the focus. */
export const CommandList = ({ id, commands, current }: CommandListProps) => (
  <div id={id} role="listbox" aria-label="Commands" className="border-b border-border-subtle p-1.5">
    {commands.map(({ name, does, run }, index) => (
      <div
        key={name}
        id={optionId(id, index)}
        role="option"
        tabIndex={-1}
        aria-selected={index === current}
        onMouseDown={(event) => {
          // Without this, pressing the mouse would take the focus out of the field.
          event.preventDefault();
          run();
        }}
        className={cx(
          "flex flex-wrap items-baseline gap-x-3 rounded-md px-2 py-1.5 hover:bg-surface-2",
          index === current && "bg-surface-2 dark:bg-surface-3",
        )}
      >
        <span className="font-medium">/{name}</span>
        <span className="text-text-secondary">{does}</span>
      </div>
    ))}
  </div>
);
