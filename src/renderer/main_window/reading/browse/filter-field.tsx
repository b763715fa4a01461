/*
 * Shows what is typed at once but tells the owner only after a pause, so that not every letter
 * starts a search. The typed text lives here and the value with the owner; when the value changes
 * from outside, it replaces the typed text. The down arrow doesn't wait: it tells and then leaves.
 */
import { X } from "lucide-react";
import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { SearchField } from "../../primitives/search-field.tsx";
import { mayGoOn } from "../../search/search-text.ts";

interface FilterFieldProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly input: RefObject<HTMLInputElement | null>;
  /** Where the arrow keys lead. */
  readonly onLeave: () => void;
}

/** To find words of one or two letters takes long, and more letters are likely to come. */
const waitFor = (text: string) => (text.length === 0 ? 0 : mayGoOn(text) ? 600 : 150);

/** Narrows a list while one types. */
export function FilterField({ label, value, onChange, input, onLeave }: FilterFieldProps) {
  const [typed, setTyped] = useState(value);
  const [known, setKnown] = useState(value);
  const tell = () => {
    // Keeps a timer from repeating what the owner already has.
    if (typed !== value) onChange(typed);
  };
  // The timer thus compares with the latest value, though the effect depends only on the text.
  const tellAfterPause = useEffectEvent(tell);
  // Remembering the value seen last ends this after one extra render.
  if (known !== value) {
    setKnown(value);
    setTyped(value);
  }
  useEffect(() => {
    // Each letter cancels the timer before it.
    const timer = setTimeout(tellAfterPause, waitFor(typed.trim()));
    return () => clearTimeout(timer);
  }, [typed]);
  return (
    <div data-filter className="relative min-w-0 flex-1">
      <SearchField
        ref={input}
        label={label}
        placeholder={label}
        value={typed}
        onChange={setTyped}
        autoComplete="off"
        spellCheck={false}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown") return;
          event.preventDefault();
          tell();
          onLeave();
        }}
        className="[&>input]:pr-8"
      />
      {typed && (
        <button
          type="button"
          aria-label="Clear the filter"
          onClick={() => {
            // Empty text waits 0 ms, so the list widens right away.
            setTyped("");
            input.current?.focus();
          }}
          className="absolute top-1.5 right-1.5 flex size-5 items-center justify-center rounded text-text-tertiary hover:bg-surface-3 hover:text-text-primary"
        >
          <X aria-hidden className="size-3.5" />
        </button>
      )}
    </div>
  );
}
