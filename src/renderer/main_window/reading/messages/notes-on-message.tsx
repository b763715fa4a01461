/*
 * Draws what surrounds the text of a message: above it the origin and a quote of the message it
 * answers, below it the reactions and the mark of an edit. The speaker carries all of this except
 * the quoted message, which AnsweredMessage looks up by its name in the source. Where there is
 * nothing to tell, nothing is drawn.
 */
import { useQuery } from "@tanstack/react-query";
import type { Speaker } from "../../../../../shared/reading/speaker.ts";
import { writtenTextOf } from "../../../../../shared/reading/title-of.ts";
import { withoutOverrides } from "../../content/content-tree.ts";
import { findFirst } from "../../queries/find-first.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { placeOfBlock } from "../place-of-block.ts";

/**
 * Cuts the text before it reaches the page; the truncate class then shortens it further to the one
 * line that fits.
 */
const QUOTE_LENGTH = 160;

/** Where a message comes from, and what it answers. */
export const BeforeMessage = ({
  speaker: { forwardedFrom, answers },
  datastoreId,
}: {
  readonly speaker: Speaker;
  /**
   * Narrows the search for the answered message, as another datastore may use the same name for a
   * different one.
   */
  readonly datastoreId: number;
}) => (
  <>
    {forwardedFrom && (
      <p className="pt-1 text-xs text-text-tertiary">
        Forwarded from <bdi>{withoutOverrides(forwardedFrom)}</bdi>
      </p>
    )}
    {answers && <AnsweredMessage uid={answers} datastoreId={datastoreId} />}
  </>
);

/** It may be far up in the conversation, or older than what was imported. */
function AnsweredMessage({ uid, datastoreId }: { readonly uid: string; readonly datastoreId: number }) {
  const { id: database } = useVault();
  const { data: message } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "message", datastoreId, uid],
    queryFn: async () => {
      const isAnswered = { field: "sourceUid", operator: "eq", value: uid };
      const isOfSource = { field: "datastoreId", operator: "eq", value: datastoreId };
      // A query function must not return undefined, so a message that isn't found becomes null,
      // which is cached like any other result.
      return (await findFirst(database, "blocks", [isAnswered, isOfSource])) ?? null;
    },
  });
  // Covers both undefined while it loads and null when it isn't there.
  if (!message) return null;
  return (
    <a
      href={placeOfBlock(message)}
      aria-label="Go to the message that this answers"
      className="my-1 block truncate border-border-strong border-l-2 pl-2 text-sm text-text-tertiary hover:text-text-primary"
    >
      <bdi>{withoutOverrides(writtenTextOf(message).slice(0, QUOTE_LENGTH)) || "A message without text"}</bdi>
    </a>
  );
}

/** What others thought of it. */
export function AfterMessage({ speaker: { reactions, isEdited } }: { readonly speaker: Speaker }) {
  if (reactions.length === 0 && !isEdited) return null;
  // A count is written from 2 on: three of a kind read “👍 3”, a single one “👍”. Where no names are
  // known, the title is undefined rather than empty, which leaves out the attribute.
  return (
    <p className="flex flex-wrap items-center gap-1.5 pt-1 text-xs text-text-tertiary">
      {reactions.map(({ emoji, count, names }) => (
        <span
          key={emoji}
          title={names.map(withoutOverrides).join(", ") || undefined}
          className="rounded-full bg-surface-2 px-2 py-0.5 text-text-secondary tabular-nums"
        >
          {emoji}
          {count > 1 && ` ${count}`}
        </span>
      ))}
      {isEdited && "Edited"}
    </p>
  );
}
