/*
 * Starts a question about something seen elsewhere in the application: a scope, a collection or
 * chosen entries. Each way ends in beginIn, which changes the draft of the vault's next
 * conversation and then opens the Ask screen. For entries, the blocks are fetched first, so a
 * failure leaves the draft and the screen as they were.
 */
import type { ListedCollection } from "../../../../../shared/collections/collection-record.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { activeVaultId } from "../../queries/vaults.ts";
import type { ChosenEntries } from "../../reading/chosen-entries.ts";
import { fetchChosen } from "../../reading/fetch-chosen.ts";
import { goTo } from "../../routing/route.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import type { Attachment } from "./attachment.ts";
import { attach, changeDraft, draftKey, draftOf } from "./draft.ts";
import type { Scope } from "./scope.ts";

/** As many as models take with one message. */
const MOST_ENTRIES = 10;

/** A source or a project: the conversation reads nothing else. */
export const askWithin = (scope: Scope): void => beginIn((key) => changeDraft(key, { scope }));

/**
 * The collection is attached as one thing with its count, so the limit for single entries doesn't
 * apply.
 */
export const askAboutEntriesOf = ({ guid, name, itemCount }: ListedCollection): void =>
  beginIn((key) => attach(key, [{ kind: "collection", id: guid, guid, name, count: itemCount }]));

/** What is selected in the window is quoted. */
export async function askAboutEntries(entries: ChosenEntries): Promise<void> {
  // Read before the first await, as the selection may be gone by the time the entries have loaded.
  const quote = readSelection();
  try {
    const ids = await entries.readBlockIds();
    // Cut before fetching: of 25 chosen entries, only the first 10 are loaded, and the warning
    // tells of the limit.
    const blocks = await fetchChosen(activeVaultId(), ids.slice(0, MOST_ENTRIES));
    if (ids.length > MOST_ENTRIES) {
      const way = "To ask about all of them, put them into a collection and ask about that.";
      notify("warning", `Only the first ${MOST_ENTRIES} are attached. ${way}`, { duration: 10_000 });
    }
    beginIn((key) => {
      letRead(key, blocks);
      attach(key, blocks.map(toAttachment));
      if (quote) addQuote(key, quote);
    });
  } catch (error) {
    notify("error", `It could not be attached. ${explainBriefly(error)}`);
  }
}

function toAttachment(block: UiBlock): Attachment {
  const { datasourceId, datastoreId: _id, datasourceName, isEntry } = block;
  const [entry] = kindOf(datasourceName).entry;
  const what = isEntry ? entry : `part of a ${entry}`;
  return { kind: "entry", id: String(block._id), name: titleOf(block), what, source: { _id, datasourceId } };
}

/** What somebody asks about belongs to what may be read. */
function letRead(key: string, blocks: readonly UiBlock[]): void {
  // A draft without a scope stays as it is. A project's scope is dropped altogether, while one of
  // sources is widened: with a and b allowed, entries from b and c make it a, b and c.
  const { scope } = draftOf(key).value;
  if (scope?.kind === "project") changeDraft(key, { scope: undefined });
  if (scope?.kind !== "sources") return;
  const ids = new Set([...scope.ids, ...blocks.map(({ datastoreId }) => datastoreId)]);
  changeDraft(key, { scope: { kind: "sources", ids: [...ids] } });
}

function addQuote(key: string, quote: string): void {
  const { text } = draftOf(key).value;
  // Text already written is kept above the quote, with its trailing space replaced by one blank
  // line. An empty draft begins with the quote itself. The blank line after it leaves room for the
  // question.
  changeDraft(key, { text: `${text && `${text.trimEnd()}\n\n`}“${quote}”\n\n` });
}

/** What was written for the next conversation stays. */
function beginIn(change: (key: string) => void): void {
  // The draft is changed before the screen opens, so the composer finds it complete. The key is
  // made without a thread, since the conversation doesn't exist yet.
  change(draftKey(activeVaultId(), undefined));
  goTo("/ask");
}

const MOST_QUOTED_CHARS = 4000;

function readSelection(): string {
  const text = getSelection()?.toString().trim() ?? "";
  // The ellipsis comes on top of the limit: 5000 characters become 4000 and the sign. Without a
  // selection the text is empty, and the caller adds no quote.
  return text.length > MOST_QUOTED_CHARS ? `${text.slice(0, MOST_QUOTED_CHARS)}…` : text;
}
