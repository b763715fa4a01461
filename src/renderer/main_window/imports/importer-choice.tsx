import { Search } from "lucide-react";
import { useState } from "react";
import { Screen } from "../primitives/screen.tsx";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { useRovingFocus } from "../sources/roving-focus.ts";
import { guideOf } from "./import-guides.ts";
import type { Importer } from "./importers.ts";

/** With fewer, a glance finds what one looks for. */
const SEARCHED_FROM = 9;

/** Where the export comes from. */
export function ImporterChoice({ importers }: { importers: readonly Importer[] }) {
  const [search, setSearch] = useState("");
  const wanted = search.trim().toLowerCase();
  const shown = importers.filter((importer) => describe(importer).includes(wanted));
  const groups = Map.groupBy(shown, (importer) => guideOf(importer).group);
  const { itemProps, onKeyDown } = useRovingFocus([...groups.values()].flat().map(({ id }) => id));
  return (
    <Screen title="Import something" description="Where do the records come from?" width="text">
      {importers.length >= SEARCHED_FROM && (
        <label className="relative mb-6 block">
          <Search aria-hidden className="absolute top-2 left-2.5 size-4 text-text-tertiary" />
          <input
            type="search"
            aria-label="Search the kinds"
            placeholder="Search by name or kind of file"
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            // biome-ignore lint/a11y/noAutofocus: whoever comes here has something in mind
            autoFocus
            className="h-8 w-full rounded-md border border-border-default bg-surface-0 pr-2.5 pl-8.5 placeholder:text-text-tertiary hover:border-border-strong dark:bg-surface-1"
          />
        </label>
      )}
      <fieldset aria-label="Kinds" onKeyDown={onKeyDown} className="flex min-w-0 flex-col gap-6">
        {[...groups].map(([group, members]) => (
          <section key={group} aria-label={group}>
            <h2 className="mb-1.5 px-3 text-xs font-medium text-text-tertiary">{group}</h2>
            <ul className="grid gap-x-2 sm:grid-cols-2">
              {members.map((importer) => (
                <li key={importer.id}>
                  <ImporterLink importer={importer} focus={itemProps(importer.id)} />
                </li>
              ))}
            </ul>
          </section>
        ))}
      </fieldset>
      {shown.length === 0 && (
        <p role="status" className="text-text-secondary">
          Kestrune can't import anything called “{search.trim()}”.
        </p>
      )}
    </Screen>
  );
}

function ImporterLink({ importer, focus }: { importer: Importer; focus: object }) {
  const { icon: Icon, name } = kindOf(importer.id);
  return (
    <a
      {...focus}
      href={hrefTo("/imports/new", { kind: importer.id })}
      className="flex items-start gap-3 rounded-lg px-3 py-2 transition-colors hover:bg-surface-2"
    >
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <span className="min-w-0">
        <span className="block font-medium">{name}</span>
        <span className="block truncate text-text-tertiary">{guideOf(importer).brings}</span>
      </span>
    </a>
  );
}

function describe(importer: Importer): string {
  const { group, brings } = guideOf(importer);
  const words = [importer.name, kindOf(importer.id).name, group, brings, ...importer.supportedTypes];
  return words.join(" ").toLowerCase();
}
