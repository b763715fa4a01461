/*
 * Lets the user find a collection by typing, or name a new one, and puts the chosen entries into
 * it. The focus stays in the search field, which moves the choice through the list by keys, while
 * pointing at a line sets the same index. Choosing reads the blocks, creates or fills the
 * collection, closes the dialog and then reports through notices. After that it checks whether the
 * collection shows an entry from elsewhere under the same uid, and warns if so.
 */
import { ListPlus, Plus } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { Collection } from "../../../../shared/collections/collection-record.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { ask } from "../bridge/ask.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { cx } from "../primitives/cx.ts";
import { Dialog } from "../primitives/dialog.tsx";
import { SearchField } from "../primitives/search-field.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { useIsShown } from "../primitives/use-is-shown.ts";
import { useSubmission } from "../primitives/use-submission.ts";
import { Problem } from "../problems/problem.tsx";
import { useVault } from "../queries/vault-context.ts";
import type { ChosenBlock, ChosenEntries } from "../reading/chosen-entries.ts";
import { fetchChosen } from "../reading/fetch-chosen.ts";
import { goTo } from "../routing/route.ts";
import { walkList } from "../search/walk-list.ts";
import { ANY_ENTRY, type DatasourceKind } from "../sources/datasource-kinds.ts";
import { addToCollection, createCollection } from "./change-collection.ts";
import { useActiveCollections } from "./use-collections.ts";

/**
 * A target without an id is a collection that doesn't exist yet; the code below tells new from
 * known by that alone.
 */
type Target = Pick<Collection, "name"> & Partial<Pick<Collection, "_id">> & { readonly itemCount?: number };

/** Puts entries into a collection, or into a new one: typing finds it or names it. */
export function FillDialog({ entries, onClose }: { entries: ChosenEntries; onClose: () => void }) {
  const { id: vaultId } = useVault();
  const id = useId();
  const { data: collections = [] } = useActiveCollections();
  const [text, setText] = useState("");
  const [chosen, setChosen] = useState(0);
  const typed = text.trim();
  // Filtering makes a new array, so sorting it leaves the one from the query untouched. With
  // nothing typed each collection matches, and the one changed last is on top.
  const found = collections
    .filter(({ name }) => name.toLowerCase().includes(typed.toLowerCase()))
    .sort((one, other) => other.mtime - one.mtime);
  // Only the whole name counts here, in any case. With a collection "Notes", typing "notes" offers
  // just that one, while "note" offers it and also a new "note".
  const isKnown = found.some(({ name }) => name.toLowerCase() === typed.toLowerCase());
  // The new one stands last, and there is at most one, so "new" is enough as its key in the list.
  const targets: readonly Target[] = [...found, ...(typed && !isKnown ? [{ name: typed }] : [])];

  const isShown = useIsShown();
  // Takes the target as an argument instead of reading the chosen index, since the pointer can
  // move the choice while this runs.
  const filling = useSubmission(async (target: Target) => {
    const blocks = await entries.readBlocks();
    // Reading may take a while. If the dialog was closed meanwhile, nothing is written; once the
    // request below is sent, closing no longer stops it.
    if (!isShown.current) return;
    const named = blocks.map(({ sourceUid, datastoreId }) => ({ blockSourceUid: sourceUid, datastoreId }));
    const isNew = target._id === undefined;
    // A new collection receives its entries in the request that creates it. A known one only
    // yields its id here and is filled in the next step.
    const { _id } = isNew
      ? await createCollection(vaultId, { ...target, intent: null }, named)
      : { _id: target._id! };
    // In a new collection nothing was there before, so all the named blocks count as added.
    const addedCount = isNew ? named.length : await addToCollection(vaultId, { _id }, named);
    onClose();
    const options = { action: { label: "Show", run: () => goTo(`/collections/${_id}`) } };
    const { names = ANY_ENTRY } = entries;
    const added = describeAdded({ addedCount, count: blocks.length, names, collection: target.name });
    // Must follow the adding, since it compares with what the collection holds afterwards. The
    // dialog has already closed, so the user doesn't wait for this in front of it.
    const other = await findNamesake(vaultId, _id, blocks);
    // If nothing was added because of a namesake, "in it already" would mislead, so only the
    // warning appears. With 2 added and a namesake, both notices appear; with 0 added and none,
    // the plain information does.
    if (addedCount > 0 || !other) notify(addedCount > 0 ? "success" : "info", added, options);
    if (other) notify("warning", tellNamesake(other, target.name), { ...options, duration: 10_000 });
  }, text);

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter confirms that text and must not choose a
    // collection.
    if (event.nativeEvent.isComposing) return;
    const next = walkList(event, chosen, targets.length);
    const target = targets[chosen];
    // Compared with null because 0, the first line, is a valid answer. Keys that neither move nor
    // choose return before preventDefault, so typing goes on as usual; so does Enter while a
    // filling is under way.
    if (next !== null) setChosen(next);
    else if (event.key === "Enter" && target && !filling.isPending) filling.mutate(target);
    else return;
    event.preventDefault();
  };
  return (
    <Dialog title={`Add ${entries.what} to a collection`} width="small" onClose={onClose}>
      <SearchField
        label="Find or name a collection"
        placeholder={collections.length > 0 ? "Find one, or name a new one" : "Name your first collection"}
        role="combobox"
        aria-expanded={targets.length > 0}
        aria-controls={`${id}-list`}
        aria-activedescendant={targets.length > 0 ? `${id}-${chosen}` : undefined}
        autoComplete="off"
        value={text}
        onChange={(value) => {
          setText(value);
          // Other text makes another list. An old choice of 5 would point at nothing if only 2
          // lines were left, so the choice starts again at the top.
          setChosen(0);
        }}
        onKeyDown={onKeyDown}
      />
      <div
        id={`${id}-list`}
        role="listbox"
        aria-label="Collections"
        className="mt-2 max-h-72 overflow-y-auto"
      >
        {targets.map((target, index) => (
          <TargetLine
            key={target._id ?? "new"}
            id={`${id}-${index}`}
            target={target}
            isChosen={index === chosen}
            isBusy={filling.isPending && index === chosen}
            onPoint={() => setChosen(index)}
            onChoose={() => filling.isPending || filling.mutate(target)}
          />
        ))}
      </div>
      {targets.length === 0 && (
        <p className="px-2 pb-2 text-text-secondary">
          A collection keeps what belongs together, in an order of your own. The entries stay where they are.
        </p>
      )}
      {filling.isError && (
        <div className="mt-3">
          <Problem what="The entries could not be added." error={filling.error} />
        </div>
      )}
      <div className="h-4" />
    </Dialog>
  );
}

/**
 * A collection has one entry for each id that entries have in their sources. Two folders of notes may both have a "Readme":
 * then it keeps the one that was put in first.
 */
async function findNamesake(
  vaultId: string,
  collectionId: number,
  added: readonly ChosenBlock[],
): Promise<UiBlock | undefined> {
  const { liveItems } = await ask(CollectionIpcChannel.READ, { vaultId, collectionId });
  // Maps the uid of each live entry to the block that the collection shows for it.
  const shown = new Map(liveItems.map(({ blockSourceUid, blockId }) => [blockSourceUid, blockId]));
  // A uid that isn't there, or has no block, falls back to the entry's own id and so counts as no
  // conflict. If the collection shows block 4 for a uid and block 9 was added under the same uid,
  // 4 differs from 9 and block 9 is found.
  const other = added.find(({ _id, sourceUid }) => (shown.get(sourceUid) ?? _id) !== _id);
  // The uid is surely in the map with a block, or the search would not have stopped at it. Only
  // the first conflict is looked up, even if there are several.
  return other && (await fetchChosen(vaultId, [shown.get(other.sourceUid)!]))[0];
}

/**
 * Names the source and title of the entry that the collection shows, not of the one just chosen.
 */
const tellNamesake = (other: UiBlock, collection: string): string =>
  `“${other.datastoreName}” has an entry of the same name, “${titleOf(other)}”, and “${collection}” shows that one.`;

interface TargetLineProps {
  readonly id: string;
  readonly target: Target;
  readonly isChosen: boolean;
  readonly isBusy: boolean;
  readonly onPoint: () => void;
  readonly onChoose: () => void;
}

/**
 * The line never takes the focus: preventing the default on mouse down leaves it in the search
 * field, whose keys and active descendant drive the list.
 */
function TargetLine({ id, target, isChosen, isBusy, onPoint, onChoose }: TargetLineProps) {
  const isNew = target._id === undefined;
  const Icon = isNew ? Plus : ListPlus;
  const line = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // With "nearest" the list scrolls only when the chosen line is out of view, so pointing at a
    // fully visible line doesn't make it jump.
    if (isChosen) line.current?.scrollIntoView({ block: "nearest" });
  }, [isChosen]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the focus and hears the keys
    <div
      ref={line}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isChosen}
      onMouseDown={(event) => event.preventDefault()}
      onPointerMove={onPoint}
      onClick={onChoose}
      className={cx("flex items-center gap-2.5 rounded-md px-2 py-1.5", isChosen && "bg-surface-2")}
    >
      {isBusy ? <Spinner /> : <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />}
      <span className="min-w-0 flex-1 truncate">{isNew ? `Create “${target.name}”` : target.name}</span>
      {target.itemCount !== undefined && (
        <span className="text-xs text-text-tertiary tabular-nums">{formatCount(target.itemCount)}</span>
      )}
    </div>
  );
}

/**
 * The count is of all the chosen blocks, addedCount of those the collection didn't have; the
 * sentence is made from the difference.
 */
interface Added {
  readonly addedCount: number;
  readonly count: number;
  readonly names: DatasourceKind["entry"];
  readonly collection: string;
}

/**
 * Words the outcome for the notice. With 5 chosen and 3 of them new it says that 3 were added and
 * that 2 were there already; with 5 of 5 the second sentence is left out.
 */
function describeAdded({ addedCount, count, names, collection }: Added): string {
  if (addedCount === 0) {
    return count === 1 ? `It is in “${collection}” already` : `All of them are in “${collection}” already`;
  }
  const known = count - addedCount;
  const rest = known > 0 ? `. ${countOf(known, "was", "were")} there already` : "";
  // The names are the singular and plural for the kind of entry, spread into countOf as its last
  // arguments.
  return `Added ${countOf(addedCount, ...names)} to “${collection}”${rest}`;
}
