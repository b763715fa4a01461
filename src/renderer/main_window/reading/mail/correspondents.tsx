/*
 * Draws the sender of a mail with an initial, address and time, then a line for each group of
 * recipients. Each `RecipientLine` keeps its own state, so opening one long group leaves the
 * others short.
 */
import { useState } from "react";
import type { Mail, Recipients } from "../../../../../shared/reading/mail.ts";
import { formatMoment } from "../../formats/times.ts";
import { Moment } from "../../primitives/moment.tsx";

const FIRST_NAMES = 3;

/** Who wrote a mail to whom, and when. */
export function Correspondents({ mail: { sender, address, recipients, date } }: { mail: Mail }) {
  // The circle takes the first letter of any script or the first digit 0 to 9, not simply the
  // first character: "(ann)" gives "A". A sender with neither gives "?".
  return (
    <div className="mt-4 flex gap-3">
      <span
        aria-hidden
        className="flex size-9 shrink-0 items-center justify-center rounded-full bg-surface-2 font-medium text-text-secondary select-none"
      >
        {/\p{L}|\d/u.exec(sender)?.[0].toUpperCase() ?? "?"}
      </span>
      <div className="min-w-0 flex-1 text-sm">
        <div className="flex flex-wrap items-baseline gap-x-2">
          <bdi className="font-semibold wrap-anywhere">{sender}</bdi>
          <bdi className="text-xs text-text-tertiary wrap-anywhere">{address}</bdi>
          {date !== null && (
            <Moment at={date} className="text-xs @lg:ml-auto text-text-tertiary">
              {formatMoment(date)}
            </Moment>
          )}
        </div>
        {recipients.map((group) => (
          <RecipientLine key={group.label} {...group} />
        ))}
      </div>
    </div>
  );
}

function RecipientLine({ label, names }: Recipients) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? names : names.slice(0, FIRST_NAMES);
  // Of 5 names 3 show and the button says "and 2 more". Up to 3 names leave 0, so there is no
  // button, nor is there one after it was pressed.
  const more = names.length - shown.length;
  return (
    <p className="text-xs leading-5 text-text-tertiary wrap-anywhere">
      {label}{" "}
      {shown.map((name, index) => (
        <span key={name}>
          {index > 0 && ", "}
          <bdi className="text-text-secondary">{name}</bdi>
        </span>
      ))}
      {more > 0 && (
        <button
          type="button"
          className="ml-1 hover:text-text-primary hover:underline"
          onClick={() => setWhole(true)}
        >
          and {more} more
        </button>
      )}
    </p>
  );
}
