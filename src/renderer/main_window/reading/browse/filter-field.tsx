import { ListFilter, Search, X } from "lucide-react";
import { type RefObject, useEffect, useEffectEvent, useState } from "react";

interface FilterFieldProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly input: RefObject<HTMLInputElement | null>;
  /** Where the arrow keys lead. */
  readonly onLeave?: () => void;
}

/** One or two letters are in nearly every text: finding them all takes long, and more letters are likely to come. */
const waitFor = (text: string) => (text.length === 0 ? 0 : text.length < 3 ? 600 : 150);

/** Narrows a list while one types. */
export function FilterField({ label, value, onChange, input, onLeave }: FilterFieldProps) {
  const [typed, setTyped] = useState(value);
  const [known, setKnown] = useState(value);
  const tell = useEffectEvent(() => {
    if (typed !== value) onChange(typed);
  });
  if (known !== value) {
    setKnown(value);
    setTyped(value);
  }
  useEffect(() => {
    const timer = setTimeout(tell, waitFor(typed.trim()));
    return () => clearTimeout(timer);
  }, [typed]);
  const Icon = value ? ListFilter : Search;
  return (
    <div className="relative min-w-0 flex-1">
      <Icon aria-hidden className="pointer-events-none absolute top-2 left-2.5 size-4 text-text-tertiary" />
      <input
        ref={input}
        type="search"
        aria-label={label}
        placeholder={label}
        value={typed}
        autoComplete="off"
        spellCheck={false}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape" && typed) setTyped("");
          else if (event.key === "ArrowDown") onLeave?.();
          else return;
          event.preventDefault();
        }}
        className="h-8 w-full rounded-md border border-border-default bg-surface-0 pr-8 pl-8 [&::-webkit-search-cancel-button]:hidden transition-colors placeholder:text-text-tertiary hover:border-border-strong focus:border-focus focus:outline-2 focus:outline-offset-0 focus:outline-focus/30 dark:bg-surface-1"
      />
      {typed && (
        <button
          type="button"
          aria-label="Clear the filter"
          onClick={() => {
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
