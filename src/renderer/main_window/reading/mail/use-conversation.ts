/*
 * Loads the conversation of one mail, oldest first, and splits it into what comes before and after
 * that mail. The rows lose their copies before they become mails, and the hook then cuts the list
 * at the open mail. All its queries share the beginning of their key, so a list cached for one
 * mail can stand in while that of its neighbour loads.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { type Mail, readMail } from "../../../../../shared/reading/mail.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { useVault } from "../../queries/vault-context.ts";

export interface MailOfConversation extends Mail {
  readonly id: number;
  readonly datastoreId: number;
}

/**
 * As the oldest come first, a longer conversation loses its newest mails.
 */
const MOST_MAILS = 500;

/** The mails before one in its conversation, and those after it. */
export function useConversation(id: number) {
  const { id: database } = useVault();
  const client = useQueryClient();
  const queryKey = [QueryFamily.CONTENT, database, "conversation"];
  const { data: mails = [] } = useQuery({
    queryKey: [...queryKey, id],
    queryFn: () => readConversation(database, id),
    // Whoever goes from one mail to the next sees them stay in their places.
    placeholderData: () =>
      client
        .getQueriesData<MailOfConversation[]>({ queryKey })
        .flatMap(([, known]) => (known?.some((mail) => mail.id === id) ? [known] : []))[0],
  });
  const place = mails.findIndex((mail) => mail.id === id);
  // The clamp matters at -1, where slice(0, -1) would give all but the last mail instead of none.
  // At place 2 of 5, both sides hold two.
  return { earlier: mails.slice(0, Math.max(place, 0)), later: mails.slice(place + 1) };
}

async function readConversation(database: string, id: number): Promise<MailOfConversation[]> {
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    filters: [{ field: "conversationOf", operator: "eq", value: id }],
    sorts: [{ field: "createdTime", direction: "asc" }],
    pagination: { limit: MOST_MAILS, offset: 0 },
  };
  const { data } = await queryRows(request);
  return withoutCopies(data, id).map((block) => ({
    ...readMail(propertiesOf(block)),
    id: block._id,
    datastoreId: block.datastoreId,
  }));
}

/** The same mail may lie in several folders, and in the exports of each. */
function withoutCopies(mails: readonly UiBlock[], id: number): UiBlock[] {
  // A mail without a message_id goes by its own number, so it isn't taken for a copy of another.
  const nameOf = (mail: UiBlock) => propertiesOf(mail).message_id || mail._id;
  const own = mails.find(({ _id }) => _id === id);
  // Of several copies the last one wins, unless one of them is the open mail: without that
  // exception, findIndex in the hook could miss it.
  const kept = new Map(mails.map((mail) => [nameOf(mail), mail]));
  if (own) kept.set(nameOf(own), own);
  return mails.filter((mail) => kept.get(nameOf(mail)) === mail);
}

function propertiesOf({ metadata }: UiBlock): Readonly<Record<string, unknown>> {
  const { entity } = metadata as { entity?: { properties?: Readonly<Record<string, unknown>> } };
  return entity?.properties ?? {};
}
