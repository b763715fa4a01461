/*
 * Draws the palette's field and list and decides what Enter runs. The text goes to `useFinds`; the
 * groups found, or the suggestions if nothing is typed, are flattened into `entries`, and
 * `chosenId` marks one of them for keys and pointer alike. While the finds are uncertain, Enter
 * only sets `isWaiting`, and an effect runs the entry once the matter is decided. On mounting, the
 * palette takes over from `paletteStore` what was typed before the field was there.
 */
import { CornerDownLeft, Search, X } from "lucide-react";
import {
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { countOf } from "../formats/numbers.ts";
import { useSettled } from "../imports/use-settled.ts";
import { cx } from "../primitives/cx.ts";
import { Shortcut } from "../primitives/shortcut.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { explainProblem } from "../problems/explain-problem.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { rememberSearch } from "../search/earlier-searches.ts";
import { ATTACHED_FILES, hasFindableWord } from "../search/search-text.ts";
import { walkList } from "../search/walk-list.ts";
import type { Entry, EntryGroup } from "./entry.ts";
import { closePalette, endCatchingKeys, paletteStore } from "./palette-state.ts";
import { describeKeys } from "./shortcuts.ts";
import { useFinds } from "./use-finds.tsx";
import { useSuggestions } from "./use-suggestions.tsx";

/** Nobody aims at what stands there for a shorter time. */
const NOTICED_MS = 150;

/** The palette's field, and below it what can be done or read. */
export function Finder({ initialText }: { initialText: string }) {
  const { id: vaultId } = useVault();
  const [text, setText] = useState(initialText);
  // An id and not an index, so the choice stays with its entry when later finds move it up or
  // down.
  const [chosenId, setChosenId] = useState<string>();
  /** Enter was pressed faster than the vault could answer. */
  const [isWaiting, setIsWaiting] = useState(false);
  const listId = useId();
  const field = useRef<HTMLInputElement>(null);
  // Used for decisions and for the search itself; `useFinds` and `closePalette` get the text with
  // its spaces.
  const typed = text.trim();
  const suggestions = useSuggestions();
  const finds = useFinds(text);

  const searchAll = () => {
    // Not awaited, so the search opens without waiting until it is remembered.
    void rememberSearch(vaultId, typed);
    goTo("/search", { q: typed });
  };
  // Built even when it isn't listed, since Mod+Enter runs it whenever something is typed.
  const searchEntry: Entry = {
    id: "search-all",
    icon: <Search aria-hidden className="size-4" />,
    title: `Search everything for “${typed}”`,
    shortcut: "Mod+Enter",
    isFind: true,
    run: searchAll,
  };
  const canSearch = hasFindableWord(typed) && !finds.isNothingFound;
  // The search comes last, in a group without a title, for which Group draws no heading.
  const found = [...finds.groups, { title: "", entries: canSearch ? [searchEntry] : [] }];
  // Groups without entries are dropped, so no heading stands above nothing.
  const groups = (typed ? found : suggestions).filter(({ entries }) => entries.length > 0);
  const entries = groups.flatMap((group) => group.entries);
  // True while the finds may still change and nothing is chosen. Choosing an entry by key or
  // pointer ends it.
  const isUndecided = typed !== "" && finds.isUncertain && chosenId === undefined;
  // The second `isUndecided` ends this in the very render that brings the decision, even if the
  // settled value still says otherwise.
  const isLongUndecided = useSettled(isUndecided, NOTICED_MS) && isUndecided;
  // The first entry that isn't a guess: with a guess first and a command second, Enter means the
  // command. With guesses alone it is undefined, and Enter runs nothing until one is chosen.
  const meant = entries.find(({ isGuess }) => !isGuess);
  // What comes late doesn't take the place of what Enter would run.
  if (typed && meant && !isUndecided && chosenId === undefined) setChosenId(meant.id);
  // Falls back to `meant` when the chosen entry is no longer in the list.
  const active = entries.find(({ id }) => id === chosenId) ?? meant;
  // After a long wait no row is marked, though `active` keeps its value. Walking with the keys
  // then starts from outside the list.
  const shownActive = isLongUndecided ? undefined : active;

  // At once, or a key that comes before the next frame takes the place of those that were caught.
  useLayoutEffect(() => {
    endCatchingKeys();
    field.current?.focus();
    // Read from the store directly, as `initialText` may be older than the keys caught since.
    // Fresh text replaces the field's, and an Enter pressed early becomes a waiting one. Otherwise
    // the text is selected, so that typing replaces it.
    const state = paletteStore.value;
    if (state?.isFresh) {
      setText(state.text);
      setChosenId(undefined);
      setIsWaiting(state.isEntered === true);
    } else field.current?.select();
  }, []);
  // A dialog that closes just now gives the focus back to where it was opened.
  useEffect(() => {
    // Focus that lands outside a dialog returns to the field as long as the palette is open. Focus
    // within a dialog is left alone, or its controls could not be reached.
    const reclaim = ({ target }: FocusEvent) => {
      const isElsewhere = target instanceof Element && !target.closest("[role=dialog]");
      if (isElsewhere && paletteStore.value) field.current?.focus();
    };
    // `focusin` bubbles up to the document, which `focus` doesn't.
    document.addEventListener("focusin", reclaim);
    return () => document.removeEventListener("focusin", reclaim);
  }, []);
  // Whatever leads elsewhere ends the palette, such as a shortcut.
  useEffect(() => {
    // The event may still come of what was opened just before.
    const { hash } = window.location;
    // Compares with the hash at mounting, so a late event for an earlier change finds it equal and
    // closes nothing.
    const leave = () => window.location.hash !== hash && closePalette();
    window.addEventListener("hashchange", leave);
    return () => window.removeEventListener("hashchange", leave);
  }, []);

  // A find hands its text to `closePalette`, so one can go on from it; other entries hand over an
  // empty one.
  const run = (entry: Entry) => {
    closePalette(entry.isFind ? text : "");
    entry.run();
  };
  // An effect event, so it sees the latest `active` although the effect below depends on two flags
  // only. It ends the waiting first, even if an error or a lack of entries means that nothing
  // runs.
  const runFirst = useEffectEvent(() => {
    setIsWaiting(false);
    // Nobody knows then what would have come first.
    if (active && !finds.error) run(active);
  });
  // Enter during a search sets `isWaiting`; when the finds become certain, `isUndecided` turns
  // false and the entry runs. Typing or walking in between clears `isWaiting`, and nothing runs by
  // itself.
  useEffect(() => {
    if (isWaiting && !isUndecided) runFirst();
  }, [isWaiting, isUndecided]);
  const onKeyDown = (event: KeyboardEvent) => {
    // During composition, as with Japanese input, Enter confirms the characters and must not run
    // an entry.
    if (event.nativeEvent.isComposing) return;
    // Starts at -1 when no row is marked. Null means that the key doesn't walk the list.
    const next = walkList(event, shownActive ? entries.indexOf(shownActive) : -1, entries.length);
    const keys = describeKeys(event.nativeEvent);
    // The order counts: Enter waits while undecided and runs `active` only after that check. Keys
    // that match no branch return early, so they still type in the field.
    if (next !== null) {
      setIsWaiting(false);
      setChosenId(entries[next]!.id);
    } else if (keys === "Enter" && isUndecided) setIsWaiting(true);
    else if (keys === "Enter" && active) run(active);
    else if (keys === "Mod+Enter" && typed) run(searchEntry);
    else if (keys === "Shift+Delete" && active?.onForget) active.onForget();
    else if (keys === "Mod+K" || keys === "Escape") closePalette(text);
    else return;
    // Only for keys handled here: the field doesn't act on them as well, and handlers further up
    // don't hear them.
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <>
      <div className="flex h-12 shrink-0 items-center gap-3 border-b border-border-subtle px-4">
        {finds.isSearching ? (
          <Spinner className="text-text-tertiary" />
        ) : (
          <Search aria-hidden className="size-4 shrink-0 text-text-tertiary" />
        )}
        <input
          ref={field}
          role="combobox"
          aria-label="Search and commands"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={shownActive && toDomId(listId, shownActive)}
          aria-autocomplete="list"
          autoComplete="off"
          spellCheck={false}
          placeholder="Search your vault, or say what to do"
          value={text}
          onChange={(event) => {
            // The choice and a waiting Enter belonged to the old text, so both are dropped with
            // it.
            setText(event.target.value);
            setChosenId(undefined);
            setIsWaiting(false);
          }}
          onKeyDown={onKeyDown}
          className="h-full min-w-0 flex-1 bg-transparent text-base outline-none placeholder:text-text-tertiary"
        />
      </div>
      <div
        id={listId}
        role="listbox"
        aria-label="Suggestions"
        tabIndex={-1}
        // The field keeps the focus.
        onMouseDown={(event) => event.preventDefault()}
        className="min-h-0 flex-1 scroll-py-8 overflow-y-auto px-2 pb-2"
      >
        {typed && !meant && (
          <p className="px-2 py-6 text-center text-text-secondary">
            {finds.isNothingFound
              ? `Nothing found. Check the spelling, or type only the beginning of a word. ${ATTACHED_FILES}`
              : "No command is called that. Type three letters or more to search your vault."}
          </p>
        )}
        {groups.map((group) => (
          <Group
            key={group.title}
            group={group}
            listId={listId}
            active={shownActive}
            // The pointer may lie in the way of what Enter waits for.
            onPoint={(entry) => isWaiting || setChosenId(entry.id)}
            onRun={run}
          />
        ))}
        {typed && finds.error !== null && (
          <p role="alert" className="px-2 py-3 text-error-foreground">
            Your vault could not be searched. {explainProblem(finds.error).reason}
          </p>
        )}
      </div>
      <p role="status" className="sr-only">
        {typed && !finds.isSearching && countOf(entries.length, "suggestion")}
      </p>
    </>
  );
}

interface GroupProps {
  readonly group: EntryGroup;
  readonly listId: string;
  readonly active: Entry | undefined;
  /**
   * Pointing only marks an entry; `onRun` closes the palette and runs it.
   */
  readonly onPoint: (entry: Entry) => void;
  readonly onRun: (entry: Entry) => void;
}

/**
 * The heading is hidden from screen readers because the group's label already says it; a group
 * without a title is labelled "More".
 */
function Group({ group: { title, entries }, listId, active, onPoint, onRun }: GroupProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is no part of a list box
    <div role="group" aria-label={title || "More"} className="pt-2">
      {title && (
        <div aria-hidden className="px-2 pt-1 pb-1 text-xs font-medium text-text-tertiary">
          {title}
        </div>
      )}
      {entries.map((entry) => (
        <Row
          key={entry.id}
          entry={entry}
          id={toDomId(listId, entry)}
          isActive={entry.id === active?.id}
          onPoint={() => onPoint(entry)}
          onRun={() => onRun(entry)}
        />
      ))}
    </div>
  );
}

interface RowProps {
  readonly entry: Entry;
  readonly id: string;
  readonly isActive: boolean;
  readonly onPoint: () => void;
  readonly onRun: () => void;
}

function Row({ entry, id, isActive, onPoint, onRun }: RowProps) {
  const row = useRef<HTMLDivElement>(null);
  // Keeps the marked row in view while the keys walk the list. With "nearest" a row that is fully
  // visible doesn't scroll.
  useEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: "nearest" });
  }, [isActive]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the focus and hears the keys
    <div
      ref={row}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      onClick={onRun}
      // The pointer may lie still while the list moves below it.
      onPointerMove={() => isActive || onPoint()}
      className={cx(
        "group flex items-center gap-3 rounded-md px-2 py-1.5",
        isActive && "bg-surface-2 dark:bg-surface-3",
      )}
    >
      {entry.icon && (
        <span className="flex size-4 shrink-0 items-center justify-center text-text-tertiary">
          {entry.icon}
        </span>
      )}
      <div className="min-w-0 flex-1">
        <div className="truncate">{entry.title}</div>
      </div>
      {entry.onForget && isActive && (
        <button
          type="button"
          tabIndex={-1}
          aria-label="Forget this search"
          title="Forget this search (Shift + Delete)"
          onClick={(event) => {
            // Without this the click would also reach the row and run the search that is being
            // forgotten.
            event.stopPropagation();
            entry.onForget?.();
          }}
          className="rounded p-0.5 text-text-tertiary hover:text-text-primary"
        >
          <X aria-hidden className="size-3.5" />
        </button>
      )}
      {entry.shortcut ? (
        <Shortcut keys={entry.shortcut} />
      ) : (
        isActive && <CornerDownLeft aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
      )}
    </div>
  );
}

/**
 * The row's `id` and the field's `aria-activedescendant` both come from here and must agree. An
 * HTML id may not contain whitespace, so with the list id "r1" the entry "open file" becomes
 * "r1-open-file".
 */
const toDomId = (listId: string, entry: Entry): string => `${listId}-${entry.id.replace(/\s/g, "-")}`;
