/*
 * Offers icons and emojis in two grids below one search field. The text is split into words that
 * filter both lists, and a choice goes out through `onChoose` as the set and the name joined by a
 * colon. The arrow down key leads from the field into the grids, where `useRovingFocus` takes over
 * the keys.
 */
import { type KeyboardEvent, useDeferredValue, useRef, useState } from "react";
import { findIcon, ICON_NAMES } from "./all-icons.ts";
import { EMOJIS } from "./emoji-choices.ts";
import { useRovingFocus } from "./roving-focus.ts";

interface IconChoicesProps {
  /** Such as "lucide:book". */
  readonly chosen: unknown;
  readonly onChoose: (icon: string) => void;
}

/**
 * Limits how many buttons a short search such as "a" can render.
 */
const MOST_ICONS = 160;
/**
 * React calls a ref with null when the field goes away, hence the `?.`. It is defined outside the
 * component because a new function at each render would be called again each time and pull the
 * focus back into the field.
 */
const takeFocus = (field: HTMLElement | null) => field?.focus();

/**
 * The `v` flag lets the pattern match emojis of several code points as one; two emojis in a row
 * don't match.
 */
const SINGLE_EMOJI = /^\p{RGI_Emoji}$/v;

/** Shown before anything is searched. */
const USUAL_ICONS =
  "message-square-text messages-square bot mail inbox notebook notebook-text sticky-note book book-open library file-text files folder archive bookmark highlighter pen-line calendar clock camera image film music mic headphones phone user users heart star flame lightbulb brain graduation-cap flask-conical code terminal database wrench settings puzzle gamepad palette briefcase building landmark wallet receipt scale stethoscope dumbbell house key lock car plane map mountain globe leaf tree-pine flower sun moon dog cat bird cooking-pot coffee wine cake gift trophy bike shopping-cart".split(
    " ",
  );

/**
 * A default export, since `lazy` in the icon picker needs one.
 */
export default function IconChoices({ chosen, onChoose }: IconChoicesProps) {
  const [text, setText] = useState("");
  const grids = useRef<HTMLDivElement>(null);
  // Deferred, so that typing doesn't wait for the grids. " Book  Open" becomes "book" and "open";
  // `filter(Boolean)` drops the empty strings that `split` leaves at the edges.
  const words = useDeferredValue(text).toLowerCase().split(/\s+/).filter(Boolean);
  // The words may stand in any order and within longer ones: "pen book" finds "notebook-pen".
  // Without words everything matches, so an empty search shows all of `EMOJIS`.
  const matches = (searched: string) => words.every((word) => searched.includes(word));
  const typed = text.trim();
  // A pasted emoji is offered as it is, even if `EMOJIS` doesn't list it.
  const emojis = SINGLE_EMOJI.test(typed)
    ? [typed]
    : EMOJIS.filter(([, found]) => matches(found)).map(([emoji]) => emoji);
  const names = words.length === 0 ? USUAL_ICONS : ICON_NAMES.filter(matches).slice(0, MOST_ICONS);

  const enterGrid = (event: KeyboardEvent) => {
    if (event.key !== "ArrowDown") return;
    event.preventDefault();
    // The first tab stop belongs to the first grid that has any names.
    grids.current?.querySelector<HTMLElement>('[tabindex="0"]')?.focus();
  };
  return (
    <div className="flex max-h-96 w-80 flex-col">
      <input
        type="search"
        ref={takeFocus}
        aria-label="Search icons"
        placeholder="Search icons, or paste an emoji"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={enterGrid}
        className="h-10 shrink-0 [&::-webkit-search-cancel-button]:hidden border-b border-border-subtle bg-transparent px-3 outline-none placeholder:text-text-tertiary"
      />
      <div ref={grids} className="min-h-0 flex-1 overflow-y-auto p-2">
        <Choices label="Icons" set="lucide" names={names} chosen={chosen} onChoose={onChoose} />
        <Choices label="Emojis" set="emoji" names={emojis} chosen={chosen} onChoose={onChoose} />
        {names.length + emojis.length === 0 && (
          <p role="status" className="px-1.5 py-4 text-center text-text-tertiary">
            No icon is called that.
          </p>
        )}
      </div>
    </div>
  );
}

interface ChoicesProps extends IconChoicesProps {
  readonly label: string;
  readonly set: "lucide" | "emoji";
  readonly names: readonly string[];
}

function Choices({ label, set, names, chosen, onChoose }: ChoicesProps) {
  // Has to come before the early return, as hooks must run in the same order at each render. No
  // preferred key is given, so the tab stop starts at the first name, not at the chosen icon.
  const { itemProps, onKeyDown } = useRovingFocus(names);
  if (names.length === 0) return null;
  return (
    <section aria-label={label}>
      <h3 className="px-1.5 pt-1.5 pb-1 text-xs font-medium text-text-tertiary">{label}</h3>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move the focus between its buttons */}
      <div onKeyDown={onKeyDown} className="grid grid-cols-8">
        {names.map((name) => {
          const icon = `${set}:${name}`;
          return (
            <button
              key={name}
              type="button"
              {...itemProps(name)}
              title={set === "lucide" ? name.replaceAll("-", " ") : undefined}
              aria-label={name.replaceAll("-", " ")}
              aria-pressed={icon === chosen}
              onClick={() => onChoose(icon)}
              className="flex h-9 items-center justify-center rounded-md text-lg text-text-secondary hover:bg-surface-2 hover:text-text-primary focus-visible:-outline-offset-2 aria-pressed:bg-accent-primary/12 aria-pressed:text-accent-primary dark:hover:bg-surface-3"
            >
              {set === "emoji" ? name : <Icon name={name} />}
            </button>
          );
        })}
      </div>
    </section>
  );
}

function Icon({ name }: { name: string }) {
  const Found = findIcon(name);
  return Found && <Found aria-hidden className="size-4.5" />;
}
