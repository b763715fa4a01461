import { ArrowLeft, MousePointerClick } from "lucide-react";
import { type KeyboardEvent, useRef } from "react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { useStore } from "../bridge/store.ts";
import { ThingMenu } from "../deeds/thing-menu.tsx";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { EmptyState } from "../primitives/empty-state.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { useProjects } from "../projects/use-projects.ts";
import { useVault } from "../queries/vault-context.ts";
import { listWidth, PaneDivider } from "../reading/browse/pane-divider.tsx";
import { goTo, useRoute } from "../routing/route.ts";
import { EditableText } from "../sources/editable-text.tsx";
import { changeCollection, unarchiveCollection } from "./change-collection.ts";
import { CollectionEntries } from "./collection-entries.tsx";
import { NamedPlaces } from "./named-places.tsx";
import { OpenMember } from "./open-member.tsx";
import { useProjectLinks } from "./use-project-links.ts";

/** The entries of a collection, and beside them the text of one. Where there is no room for both, they take turns. */
export function OneCollection({ collection }: { collection: ListedCollection }) {
  const { id: vaultId } = useVault();
  const { _id, guid, name, intent, status } = collection;
  const width = useStore(listWidth);
  const openId = Number(useRoute().params.read) || undefined;
  const isOpen = openId !== undefined;
  const list = useRef<HTMLElement>(null);
  const { data: links = [] } = useProjectLinks();
  const linked = links.filter(({ collectionId }) => collectionId === _id).map(({ projectId }) => projectId);
  const projects = (useProjects().data ?? []).filter((project) => linked.includes(project._id));
  const isAlone = collection.itemCount === 0 && !isOpen;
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
          onSave={(text) => changeCollection(vaultId, collection, { name: text })}
        />
      }
      width="full"
      actions={<ThingMenu kind="collection" thing={collection} />}
    >
      <div className="@container flex h-full">
        <section
          ref={list}
          aria-label="List"
          style={{ "--list-width": `${width}px` } as object}
          className={cx(
            "flex h-full w-full shrink-0 flex-col",
            !isAlone && "@3xl:w-(--list-width)",
            isOpen && "@max-3xl:hidden",
          )}
        >
          {status === "archived" && (
            <div className="mx-4 mt-3 flex flex-wrap items-center gap-x-4 gap-y-2 rounded-lg bg-surface-2 px-4 py-3">
              <p className="min-w-0 flex-[1_1_10rem]">This collection is archived.</p>
              <Button size="small" onClick={() => void unarchiveCollection(vaultId, collection)}>
                Restore
              </Button>
            </div>
          )}
          <div className="px-4 pt-3 pb-2 text-text-secondary">
            <EditableText
              label="Description"
              value={intent ?? ""}
              draftKey={`${guid} description`}
              placeholder="Describe what it is for"
              isMultiline
              onSave={(text) => changeCollection(vaultId, collection, { intent: text || null })}
            />
            <NamedPlaces label="Projects" path="/projects" places={projects} />
          </div>
          <div className="min-h-0 flex-1">
            <CollectionEntries collection={collection} openId={openId} />
          </div>
        </section>
        {!isAlone && (
          <div className="hidden @3xl:contents">
            <PaneDivider />
          </div>
        )}
        <section
          aria-label="Document"
          onKeyDown={leaveText}
          className={cx(
            "relative h-full min-w-0 flex-1 @max-3xl:[--back-button:2rem]",
            !isOpen && "@max-3xl:hidden",
            isAlone && "hidden",
          )}
        >
          {!isOpen ? (
            <EmptyState icon={MousePointerClick} title="Choose an entry">
              It opens here, beside the list.
            </EmptyState>
          ) : (
            <>
              <IconButton
                icon={ArrowLeft}
                label="All entries"
                className="absolute top-1.5 left-3 z-10 @3xl:hidden"
                onClick={close}
              />
              <OpenMember blockId={openId} />
            </>
          )}
        </section>
      </div>
    </Screen>
  );
}

const focusListIn = (pane: HTMLElement | null): void =>
  pane?.querySelector<HTMLElement>("[role=listbox]")?.focus({ preventScroll: true });
