import { useState } from "react";
import { formatMoment } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { Moment } from "../../primitives/moment.tsx";
import { hrefTo, useRoute } from "../../routing/route.ts";
import { useConversation } from "./use-conversation.ts";

const NEAREST = 3;

interface OtherMailsProps {
  readonly of: number;
  readonly side: "earlier" | "later";
}

/** Leads to the other mails of a conversation: they stand in their order around the one that is read. */
export function OtherMails({ of, side }: OtherMailsProps) {
  const mails = useConversation(of)[side];
  const [isWhole, setWhole] = useState(false);
  const { at: _at, q: _search, view: _view, ...list } = useRoute().params;
  if (mails.length === 0) return null;
  const isEarlier = side === "earlier";
  const nearest = isEarlier ? mails.slice(-NEAREST) : mails.slice(0, NEAREST);
  const shown = isWhole ? mails : nearest;
  return (
    <nav
      aria-label={isEarlier ? "Earlier in this conversation" : "Later in this conversation"}
      className={cx(
        "flex flex-col divide-y divide-border-subtle border-border-subtle border-y text-sm",
        isEarlier ? "mt-4" : "mt-10",
      )}
    >
      {shown.length < mails.length && (
        <Button
          kind="quiet"
          size="small"
          className={cx("my-1 -ml-2.5 self-start", !isEarlier && "order-last")}
          onClick={() => setWhole(true)}
        >
          Show {mails.length - shown.length} {isEarlier ? "earlier" : "later"}
        </Button>
      )}
      {shown.map(({ id, datastoreId, sender, date }) => (
        <a
          key={id}
          href={hrefTo(`/browse/${datastoreId}/${id}`, list)}
          className="flex h-9 items-center gap-3 text-text-secondary hover:text-text-primary"
        >
          <span className="min-w-0 flex-1 truncate">
            <bdi>{sender}</bdi>
          </span>
          {date !== null && (
            <Moment at={date} className="shrink-0 text-xs text-text-tertiary">
              {formatMoment(date)}
            </Moment>
          )}
        </a>
      ))}
    </nav>
  );
}
