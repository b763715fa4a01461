/*
 * Shows the search input with its spinner and clear button, and takes the focus when it appears.
 * It is a combobox: the focus stays in the input, which passes its keys on and names the chosen
 * row of the list for screen readers. The text is held by the parent, so typing only reports a
 * change. Whether the old text is selected on appearing depends on the history steps remembered
 * for the whole window.
 */
import { Search, X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect } from "react";
import { useCommands } from "../palette/commands.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { isAsLeft } from "../routing/places.ts";

/** The steps of the window's history in which the field was shown. */
const visitedSteps = new Set<string>();

/** Whoever calls for the search from another screen wants to know something else, unlike those who go back to it. */
function isNewVisit(): boolean {
  const { key = "" } = window.navigation.currentEntry ?? {};
  const isVisited = visitedSteps.has(key);
  // Asking also records the step, so a second call for the same step gives false. The set lives
  // outside the component and therefore outlasts its unmounting. Going back to a step finds its
  // key again, while a newly pushed step has a key of its own.
  visitedSteps.add(key);
  return isAsLeft() && !isVisited;
}

interface SearchFieldProps {
  readonly field: RefObject<HTMLInputElement | null>;
  readonly text: string;
  readonly isSearching: boolean;
  readonly listId: string;
  readonly hasResults: boolean;
  /**
   * The element id of the chosen row. It has to match the `id` that the row renders.
   */
  readonly chosenId: string | undefined;
  readonly onChange: (text: string) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
}

export function SearchField({
  field,
  text,
  isSearching,
  listId,
  hasResults,
  chosenId,
  ...events
}: SearchFieldProps) {
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    // Selected text is replaced by the next letter typed. Those who come back keep the text with
    // only the focus set, so they can go on editing it.
    if (isNewVisit()) field.current?.select();
  }, [field]);
  useCommands([
    {
      id: "search-edit",
      title: "Change the search",
      group: "Search",
      icon: Search,
      // On other screens it leads here.
      shortcut: "Mod+Shift+F",
      run: () => field.current?.select(),
    },
  ]);
  return (
    <div className="px-3 pt-3 pb-1">
      <div className="flex h-10 items-center gap-2.5 rounded-lg border border-border-default bg-surface-0 px-3 focus-within:border-focus focus-within:outline-2 focus-within:outline-focus/30 hover:border-border-strong dark:bg-surface-1">
        {isSearching ? (
          <Spinner className="text-text-tertiary" />
        ) : (
          <Search aria-hidden className="size-4 shrink-0 text-text-tertiary" />
        )}
        <input
          ref={field}
          role="combobox"
          aria-label="Search everything"
          aria-expanded={hasResults}
          aria-controls={listId}
          aria-activedescendant={chosenId}
          aria-autocomplete="list"
          autoComplete="off"
          spellCheck={false}
          placeholder="Search everything"
          value={text}
          onChange={(event) => events.onChange(event.target.value)}
          onKeyDown={events.onKeyDown}
          className="h-full min-w-0 flex-1 bg-transparent text-base outline-none placeholder:text-text-tertiary"
        />
        {text && (
          <IconButton
            icon={X}
            label="Clear"
            className="-mr-1.5"
            onClick={() => {
              events.onChange("");
              // The button disappears with the text and would take the focus with it, leaving the
              // keys unheard.
              field.current?.focus();
            }}
          />
        )}
      </div>
    </div>
  );
}
