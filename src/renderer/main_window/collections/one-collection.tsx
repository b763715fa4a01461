import { useQuery } from "@tanstack/react-query";
import { Album, ArrowLeft, Ellipsis, MousePointerClick } from "lucide-react";
import { type KeyboardEvent, useRef } from "react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { EmptyState } from "../primitives/empty-state.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { listWidth, PaneDivider } from "../reading/browse/pane-divider.tsx";
import { DocumentView } from "../reading/document/document-view.tsx";
import { goTo, useRoute } from "../routing/route.ts";
import { EditableText } from "../sources/editable-text.tsx";
import { describeCollection, markVanished } from "./change-collection.ts";
import { collectionMenu, packCollection } from "./collection-menu.ts";
import { useMemberChanges } from "./member-changes.ts";
import { MemberList } from "./member-list.tsx";
import { useMembers } from "./members.ts";
import { useCollection } from "./use-collections.ts";

/** The entries of a collection, and beside them the text of one. Where there is no room for both, they take turns. */
export function OneCollection({ collection }: { collection: ListedCollection }) {
  const { id: vaultId } = useVault();
  const { _id, guid, name, intent } = collection;
  const width = useStore(listWidth);
  const { read: openUid } = useRoute().params;
  const list = useRef<HTMLElement>(null);
  const pack = packCollection(vaultId, collection);
  const describe = (details: Partial<ListedCollection>) =>
    describeCollection(vaultId, { ...collection, ...details });
  const close = () => {
    goTo(`/collections/${_id}`);
    requestAnimationFrame(() => focusListIn(list.current));
  };
  const leaveText = ({ key, target, currentTarget }: KeyboardEvent<Element>) => {
    const isInText = (target as Element).closest("[data-scrolls]") && currentTarget.contains(target as Node);
    if (key !== "Escape" || !isInText) return;
    focusListIn(list.current);
    if (currentTarget.contains(document.activeElement)) close();
  };
  return (
    <Screen
      title={name}
      heading={
        <EditableText
          label="Name"
          value={name}
          draftKey={`${guid} name`}
          isRequired
          onSave={(text) => describe({ name: text })}
        />
      }
      width="full"
      actions={
        <>
          <Button icon={pack.icon} disabled={pack.disabled} onClick={pack.onSelect}>
            {pack.label}
          </Button>
          <Menu groups={collectionMenu(vaultId, collection)}>
            <IconButton icon={Ellipsis} label="More" />
          </Menu>
        </>
      }
    >
      <div className="@container flex h-full">
        <section
          ref={list}
          aria-label="List"
          style={{ "--list-width": `${width}px` } as object}
          className={cx(
            "flex h-full w-full shrink-0 flex-col @3xl:w-(--list-width)",
            openUid !== undefined && "@max-3xl:hidden",
          )}
        >
          <div className="px-4 pt-3 pb-2 text-text-secondary">
            <EditableText
              label="Description"
              value={intent ?? ""}
              draftKey={`${guid} description`}
              placeholder="Describe what it is for"
              isMultiline
              onSave={(text) => describe({ intent: text || null })}
            />
          </div>
          <div className="min-h-0 flex-1">
            <Entries collection={collection} openUid={openUid} />
          </div>
        </section>
        <div className="hidden @3xl:contents">
          <PaneDivider />
        </div>
        <section
          aria-label="Document"
          onKeyDown={leaveText}
          className={cx(
            "relative h-full min-w-0 flex-1 @max-3xl:[--back-button:2rem]",
            openUid === undefined && "@max-3xl:hidden",
          )}
        >
          {openUid === undefined ? (
            collection.itemCount > 0 && (
              <EmptyState icon={MousePointerClick} title="Choose an entry">
                It opens here, beside the list.
              </EmptyState>
            )
          ) : (
            <>
              <IconButton
                icon={ArrowLeft}
                label="All entries"
                className="absolute top-1.5 left-3 z-10 @3xl:hidden"
                onClick={close}
              />
              <OpenMember uid={openUid} />
            </>
          )}
        </section>
      </div>
    </Screen>
  );
}

const focusListIn = (pane: HTMLElement | null): void =>
  pane?.querySelector<HTMLElement>("[role=listbox]")?.focus({ preventScroll: true });

function OpenMember({ uid }: { uid: string }) {
  const { members, error } = useMembers([uid]);
  const member = members.get(uid);
  if (error) {
    return (
      <div className="mx-auto max-w-xl px-6 py-16">
        <Problem what="This entry could not be read." error={error} />
      </div>
    );
  }
  if (member === null) {
    return (
      <EmptyState icon={MousePointerClick} title="This is no longer here">
        It has been deleted, or its source no longer holds it.
      </EmptyState>
    );
  }
  if (!member) return null;
  const { _id, datastoreId, document, isTitle } = member;
  return (
    <DocumentView datastoreId={datastoreId} rootId={document._id} at={isTitle ? undefined : _id} takesFocus />
  );
}

interface EntriesProps {
  readonly collection: ListedCollection;
  readonly openUid: string | undefined;
}

function Entries({ collection: { _id, guid }, openUid }: EntriesProps) {
  const { id: vaultId } = useVault();
  const { data, error, refetch } = useCollection(_id);
  const changes = useMemberChanges(_id);
  // Whatever changes in the vault may have taken some away.
  useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "vanished-entries", _id],
    queryFn: () => markVanished(vaultId, _id),
    staleTime: 0,
  });
  if (error || data?.success === false) {
    return (
      <div className="p-4">
        <Problem
          what="The entries could not be read."
          error={error ?? new Error("")}
          onRetry={() => void refetch()}
        />
      </div>
    );
  }
  if (!data) {
    return (
      <div className="p-4">
        <SkeletonLines />
      </div>
    );
  }
  const { liveItems, tombstonedItems } = data;
  if (liveItems.length + tombstonedItems.length === 0) {
    return (
      <EmptyState
        icon={Album}
        title="Nothing in it yet"
        actions={<Button onClick={() => goTo("/browse")}>Browse</Button>}
      >
        Choose “Add to a collection” in the menu of an entry, of rows in a table or of what a search found.
      </EmptyState>
    );
  }
  return (
    <div className="flex h-full flex-col">
      {tombstonedItems.length > 0 && (
        <p className="mx-4 mb-2 flex flex-wrap items-center gap-x-2 text-xs text-text-tertiary">
          {countOf(tombstonedItems.length, "entry has", "entries have")} vanished from your vault.
          <button
            type="button"
            onClick={() => changes.forgetAllVanished(liveItems)}
            className="rounded text-text-link hover:underline"
          >
            {tombstonedItems.length === 1 ? "Take it out" : "Take them out"}
          </button>
        </p>
      )}
      <div className="min-h-0 flex-1">
        <MemberList
          place={`${vaultId} ${guid}`}
          items={data}
          changes={changes}
          openUid={openUid}
          onOpen={(uid) => goTo(`/collections/${_id}`, { read: uid })}
        />
      </div>
    </div>
  );
}
