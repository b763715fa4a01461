/*
 * Renders a page of links, one for each importer, where a person says what an export is. What was
 * dropped comes from the shared draft store, while the answer travels in the address as `kind`, so
 * both have to last until the next screen reads them. The importers are filtered by `among`,
 * grouped if there are many, and then narrowed by the search words. That final list feeds the
 * links, the order of keyboard focus and the Enter key alike. When the page goes away, the draft
 * is emptied unless the new address carries the import on.
 */
import { useLayoutEffect, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { SearchField } from "../primitives/search-field.tsx";
import { goTo, hrefTo, parseRoute } from "../routing/route.ts";
import { ANY_ENTRY, kindOf } from "../sources/datasource-kinds.ts";
import { useRovingFocus } from "../sources/roving-focus.ts";
import { draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { IMPORTERS, type Importer } from "./importers.ts";
import { nameWithPrice, usePrices } from "./price-of-kind.ts";
import { nameOfPath } from "./recognise-export.ts";

/** Fewer need neither headings nor a search. */
const MANY = 9;
const INVITATION = "Drop a file or folder anywhere on this window, or choose where the records come from.";

/** Where the export comes from. `among` names the kinds that something chosen may be. */
export function ImporterChoice({ among }: { among?: readonly string[] | undefined }) {
  const draft = useStore(draftStore);
  // What was chosen in a form, perhaps for an update, stays with that.
  const paths = draft.form === undefined ? draft.paths : EMPTY_DRAFT.paths;
  // Without any path `chosen` is undefined, and so is `question`: the title and the description
  // then fall back to the general invitation.
  const [chosen, ...others] = paths;
  const prices = usePrices(paths);
  const importers = among ? IMPORTERS.filter(({ id }) => among.includes(id)) : IMPORTERS;
  const question =
    chosen && (others.length > 0 ? "Where do these come from?" : `What is “${nameOfPath(chosen)}”?`);
  // The arrow function does nothing on mount but return `forgetUnlessChosen`, which makes that the
  // cleanup. It runs once the component is removed, and by then the address has to be the new one.
  useLayoutEffect(() => forgetUnlessChosen, []);
  const [search, setSearch] = useState("");
  // " Mail  zip" becomes ["mail", "zip"]. `filter(Boolean)` drops the empty strings that `split`
  // leaves at the ends, so an empty search gives no words, and no words fit everything.
  const wanted = search.toLowerCase().split(/\s+/).filter(Boolean);
  // Counted before the search narrows the list; otherwise the field and the headings would vanish
  // while someone types.
  const isLong = importers.length >= MANY;
  // A group that loses all its members is dropped with its heading. If none remains, the message
  // below the list is shown.
  const groups = (isLong ? groupByContent(importers) : [["Kinds", importers] as const])
    .map(
      ([title, members]) =>
        [title, members.filter((each) => fits(wanted, describe(each) + listNamesIn(each)))] as const,
    )
    .filter(([, members]) => members.length > 0);
  // The ids are flattened in the order in which the links are rendered, so that the keyboard moves
  // as the eye does.
  const { itemProps, onKeyDown } = useRovingFocus(
    groups.flatMap(([, members]) => members.map(({ id }) => id)),
  );
  return (
    <Screen
      title={question ?? "Import something"}
      description={
        question ? (among ? "It may be any of these." : "Where do the records come from?") : INVITATION
      }
      width="text"
      actions={among && <Button onClick={() => goTo("/imports/new")}>All kinds</Button>}
    >
      {isLong && (
        <SearchField
          label="Search the kinds"
          placeholder="Search by name or kind of file"
          value={search}
          onChange={setSearch}
          onKeyDown={({ key }) => {
            const shown = groups.flatMap(([, members]) => members);
            // A kind whose own description fits goes before one that fits only by a name in its
            // guide. If the first link merely mentions the word in its steps and the second has it
            // in its name, Enter opens the second. With nothing typed, it opens the first.
            const first = shown.find((each) => fits(wanted, describe(each))) ?? shown[0];
            if (key === "Enter" && first) goTo("/imports/new", { kind: first.id });
          }}
          autoFocus
          className="mb-6"
        />
      )}
      <fieldset aria-label="Kinds" onKeyDown={onKeyDown} className="-mx-3 flex min-w-0 flex-col gap-6">
        {groups.map(([title, members]) => (
          <section key={title} aria-label={title}>
            {isLong && <h2 className="mb-1.5 px-3 text-xs font-medium text-text-tertiary">{title}</h2>}
            <ul className="grid gap-x-2 sm:grid-cols-2">
              {members.map((importer) => (
                <li key={importer.id}>
                  <ImporterLink
                    importer={importer}
                    leftOutCount={prices.get(importer.id)}
                    focus={itemProps(importer.id)}
                  />
                </li>
              ))}
            </ul>
          </section>
        ))}
      </fieldset>
      {groups.length === 0 && (
        <p role="status" className="text-text-secondary">
          No kind has this name. Drop the file or folder here, and Kestrune finds out what it is.
        </p>
      )}
    </Screen>
  );
}

/** Who leaves without an answer has given up what was dropped. */
function forgetUnlessChosen(): void {
  // Choosing a kind stays on "/imports/new" and only adds `kind`, so the draft is kept. Any other
  // path empties it, and so does a `source` in the address.
  const { path, params } = parseRoute(window.location.hash);
  if (path !== "/imports/new" || params.source) draftStore.set(EMPTY_DRAFT);
}

interface ImporterLinkProps {
  readonly importer: Importer;
  /** So many of the chosen files it would leave out. */
  readonly leftOutCount: number | undefined;
  /**
   * Spread onto the link before `href` and `className`, which therefore win over properties of the
   * same name.
   */
  readonly focus: object;
}

function ImporterLink({ importer, leftOutCount, focus }: ImporterLinkProps) {
  const { icon: Icon, name } = kindOf(importer.id);
  return (
    <a
      {...focus}
      href={hrefTo("/imports/new", { kind: importer.id })}
      className="flex items-start gap-3 rounded-lg px-3 py-2 transition-colors hover:bg-surface-2"
    >
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <span className="min-w-0">
        <span className="block font-medium">{nameWithPrice(name, leftOutCount)}</span>
        <span className="block text-text-tertiary">{importer.guide.brings}</span>
      </span>
    </a>
  );
}

/** "Conversations", "Notes" and so on. What only one kind holds, or has no common name, comes last, together. */
function groupByContent(importers: readonly Importer[]): [title: string, members: Importer[]][] {
  // `Map.groupBy` keeps the order of first appearance, so the sections follow the order of the
  // importers.
  const groups = Map.groupBy(importers, ({ id }) => kindOf(id).entry[1]);
  const isGroup = ([things, members]: [string, Importer[]]) => members.length > 1 && things !== ANY_ENTRY[1];
  // With two kinds that hold "conversations" and one that holds "notes", the result is
  // "Conversations" with two members and "Others" with one.
  const titled = [...groups].filter(isGroup).map(([things, members]): [string, Importer[]] => {
    return [things.charAt(0).toUpperCase() + things.slice(1), members];
  });
  const others = [...groups].filter((group) => !isGroup(group)).flatMap(([, members]) => members);
  // "Others" is added only if it has members, as an empty group would still be a section.
  return others.length > 0 ? [...titled, ["Others", others]] : titled;
}

/**
 * Finds parts of words too: "gram" fits "telegram". Both sides must be in lower case already, and
 * each word has to occur, in whatever order.
 */
const fits = (wanted: readonly string[], text: string): boolean =>
  wanted.every((word) => text.includes(word));

function describe({ id, name: ownName, guide, supportedTypes }: Importer): string {
  const { name, entry } = kindOf(id);
  return [id, ownName, name, ...entry, guide.brings, ...supportedTypes].join(" ").toLowerCase();
}

/** What else people may call it by: "Gmail", "takeout.google.com". Common words of a guide would fit all kinds. */
function listNamesIn({ guide }: Importer): string {
  // Takes words from their capital letter on if at least one letter or digit follows, and words
  // joined by dots. "Open takeout.google.com for Gmail" gives "Open", "takeout.google.com" and
  // "Gmail". Without a match the result would be null, hence the empty list.
  const names = guide.steps.join(" ").match(/\p{Lu}[\p{L}\d]+|\w+(?:\.\w+)+/gu) ?? [];
  // The leading space keeps the first name apart from the last word of the description to which
  // this is appended.
  return ` ${names.join(" ").toLowerCase()}`;
}
