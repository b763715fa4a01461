/*
 * Leads from the mail that is read to the others of its conversation. `OtherMails` lists one side
 * of it, and `RestOfConversation` puts the later side below the text and adds commands for the two
 * direct neighbours. Links and commands get their places from `usePlaces`, so both keep the same
 * parameters of the route.
 */
import { ArrowDown, ArrowUp, type LucideIcon } from "lucide-react";
import { useState } from "react";
import { formatMoment } from "../../formats/times.ts";
import { useCommands } from "../../palette/commands.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { Moment } from "../../primitives/moment.tsx";
import { goTo, hrefTo, useRoute } from "../../routing/route.ts";
import { type MailOfConversation, useConversation } from "./use-conversation.ts";

const NEAREST = 3;

/** What follows a mail in its conversation, at the end of its text. */
export function RestOfConversation({ of }: { of: number }) {
  const { earlier, later } = useConversation(of);
  const placeOf = usePlaces();
  // Gives a list of one command or of none, ready to be spread. On the first mail of a
  // conversation `earlier.at(-1)` is undefined, and the command for the mail before is left out.
  const leadTo = (mail: MailOfConversation | undefined, title: string, icon: LucideIcon) =>
    mail ? [{ id: title, title, icon, group: "Document", run: () => goTo(...placeOf(mail)) }] : [];
  useCommands([
    ...leadTo(earlier.at(-1), "Read the mail before this one", ArrowUp),
    ...leadTo(later[0], "Read the mail after this one", ArrowDown),
  ]);
  return <OtherMails of={of} side="later" />;
}

/** A mail opens beside the list as it is. */
function usePlaces() {
  // These three parameters are taken out and the others go along to the next mail.
  const { at: _at, q: _search, view: _view, ...list } = useRoute().params;
  return ({ id, datastoreId }: Pick<MailOfConversation, "id" | "datastoreId">) =>
    [`/browse/${datastoreId}/${id}`, list] as const;
}

interface OtherMailsProps {
  readonly of: number;
  readonly side: "earlier" | "later";
}

/** Leads to the other mails of a conversation: they stand in their order around the one that is read. */
export function OtherMails({ of, side }: OtherMailsProps) {
  const mails = useConversation(of)[side];
  const [isWhole, setWhole] = useState(false);
  const placeOf = usePlaces();
  // Only after the hooks may this return, as their number must not change when mails arrive.
  if (mails.length === 0) return null;
  const isEarlier = side === "earlier";
  // Both sides run forward in time, so the nearest are the last of the earlier ones and the first
  // of the later ones. Of 8 earlier mails the last 3 show, under a button that says "Show 5
  // earlier".
  const nearest = isEarlier ? mails.slice(-NEAREST) : mails.slice(0, NEAREST);
  const shown = isWhole ? mails : nearest;
  const more = shown.length < mails.length && (
    <div className="py-1">
      <Button kind="quiet" size="small" className="-ml-2.5" onClick={() => setWhole(true)}>
        Show {mails.length - shown.length} {side}
      </Button>
    </div>
  );
  return (
    <nav
      aria-label={isEarlier ? "Earlier in this conversation" : "Later in this conversation"}
      className={cx(
        "flex flex-col divide-y divide-border-subtle border-border-subtle border-y text-sm select-none",
        isEarlier ? "mt-4" : "mt-10",
      )}
    >
      {isEarlier && more}
      {shown.map((mail) => (
        <a
          key={mail.id}
          href={hrefTo(...placeOf(mail))}
          className="flex flex-wrap items-baseline gap-x-3 py-2 text-text-secondary hover:text-text-primary"
        >
          <span className="min-w-[min(8rem,100%)] flex-1 truncate">
            <bdi>{mail.sender}</bdi>
          </span>
          {mail.date !== null && (
            <Moment at={mail.date} className="text-xs text-text-tertiary">
              {formatMoment(mail.date)}
            </Moment>
          )}
        </a>
      ))}
      {!isEarlier && more}
    </nav>
  );
}
