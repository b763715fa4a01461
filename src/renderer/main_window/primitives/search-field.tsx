/*
 * A controlled search input with an icon: the caller holds the text and gets each change as a
 * plain string. Other input props are spread first, so the field's own type, value and handlers
 * win over them.
 */
import { Search } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./cx.ts";

interface SearchFieldProps extends Omit<ComponentProps<"input">, "onChange"> {
  /** Its name for screen readers. */
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
}

/** Narrows what is listed below it. Escape empties it. */
export const SearchField = ({ label, value, onChange, onKeyDown, className, ...input }: SearchFieldProps) => (
  <div className={cx("relative", className)}>
    <Search aria-hidden className="pointer-events-none absolute top-2 left-2.5 size-4 text-text-tertiary" />
    <input
      {...input}
      type="search"
      aria-label={label}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => {
        // With text in it, Escape is used up here: the caller's `onKeyDown` isn't called. In an
        // empty field it goes to the caller like any other key, so a second Escape can mean
        // something else.
        if (event.key === "Escape" && value) {
          event.preventDefault();
          onChange("");
        } else onKeyDown?.(event);
      }}
      className="h-8 w-full rounded-md border border-border-default bg-surface-0 pr-2 pl-8.5 [&::-webkit-search-cancel-button]:hidden placeholder:text-text-tertiary hover:border-border-strong dark:bg-surface-1"
    />
  </div>
);
