import { useQuery } from "@tanstack/react-query";
import { BlockStackIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type { Speaker } from "../../../../../shared/reading/speaker.ts";
import { writtenTextOf } from "../../../../../shared/reading/title-of.ts";
import { ask } from "../../bridge/ask.ts";
import { withoutOverrides } from "../../content/content-tree.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { placeOfBlock } from "../place-of-block.ts";

const QUOTE_LENGTH = 160;

/** Where a message comes from, and what it answers. */
export const BeforeMessage = ({ speaker: { forwardedFrom, answers } }: { readonly speaker: Speaker }) => (
  <>
    {forwardedFrom && (
      <p className="pt-1 text-xs text-text-tertiary">
        Forwarded from <bdi>{withoutOverrides(forwardedFrom)}</bdi>
      </p>
    )}
    {answers && <AnsweredMessage uid={answers} />}
  </>
);

/** It may be far up in the conversation, or older than what was imported. */
function AnsweredMessage({ uid }: { readonly uid: string }) {
  const { id: database } = useVault();
  const { data: message } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "message", uid],
    queryFn: async () => {
      const { data } = await ask(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, { database, ids: [uid] });
      return data[0] ?? null;
    },
  });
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
