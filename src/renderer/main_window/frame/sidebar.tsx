/*
 * Draws the sidebar: the vault switcher, the search button, links to screens, and the lists of
 * sources, projects and collections between them. The links at top and bottom come from SCREENS,
 * while the lists share one scrolling middle in which each may scroll by itself. One click handler
 * on the whole nav takes over plain links and leads back to a place as it was left. After each
 * change of place, the current link within the lists is scrolled into view.
 */
import { Plus, Search } from "lucide-react";
import { type MouseEvent, useEffect, useRef } from "react";
import { useStore } from "../bridge/store.ts";
import { CollectionSection } from "../collections/collection-section.tsx";
import { openPalette } from "../palette/palette-state.ts";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Shortcut } from "../primitives/shortcut.tsx";
import { ProjectSection } from "../projects/project-section.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { usePlace } from "../routing/place-of.ts";
import { returnTo } from "../routing/places.ts";
import { goTo, hrefTo, parseRoute, useRoute } from "../routing/route.ts";
import { SourceList } from "../sources/source-list.tsx";
import { VaultSwitcher } from "../vaults/vault-switcher.tsx";
import { SCREENS, type ScreenEntry } from "./screens.ts";
import { leastHeight } from "./sidebar-section.tsx";
import { sidebarCollapsed } from "./sidebar-state.ts";

const ROW =
  "flex h-8 w-full items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors low:h-7 hover:bg-sidebar-accent hover:text-text-primary collapsed:justify-center";

/** Links that only name a place show it as it was left. */
function leadBack(event: MouseEvent): void {
  // Clicks bubble up from whatever was hit, often an icon or a text inside the link, hence the
  // search upwards. Buttons outside a link find none and keep their own handlers.
  const href = (event.target as Element).closest("a")?.getAttribute("href");
  // An address with a query already says what to show, so the browser follows it as it stands.
  if (!href || href.includes("?")) return;
  // Otherwise the browser would follow the link as well and open the place afresh.
  event.preventDefault();
  returnTo(parseRoute(href).path);
}

/**
 * Scrolls no further than needed, and only the list that holds the link. Without the container
 * option the middle of the sidebar could move, too.
 */
const WITHIN_ITS_LIST = { block: "nearest", container: "nearest" } as const;

export function Sidebar() {
  const isCollapsed = useStore(sidebarCollapsed);
  // Empty until loaded. The section then still keeps room for one row, 2 + 1.75 = 3.75rem, and
  // from three sources on its least height stays at 7.25rem.
  const { data: sources = [] } = useDatastores();
  const nav = useRef<HTMLElement>(null);
  const { path } = useRoute();
  // Sources arrive after the first drawing, when there may be no current link to scroll to yet.
  // The effect runs again as this turns true, but not for each further source.
  const isListed = sources.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each place, and the list once it is there, has another link
  useEffect(() => {
    nav.current!.querySelector("section [aria-current]")?.scrollIntoView(WITHIN_ITS_LIST);
  }, [path, isListed]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard clicks its links, too
    <nav
      ref={nav}
      onClick={leadBack}
      aria-label="Main"
      data-collapsed={isCollapsed}
      className="sidebar flex flex-col gap-3 overflow-hidden border-r border-border-subtle bg-sidebar px-2 pt-2 pb-2 text-left *:shrink-0 tight:px-1 low:gap-1.5"
    >
      <VaultSwitcher />
      <button
        type="button"
        aria-label="Search and commands"
        onClick={() => openPalette()}
        className="flex h-8 items-center gap-2.5 rounded-md border border-border-default bg-surface-0 px-2 text-text-tertiary transition-colors hover:border-border-strong collapsed:justify-center dark:bg-surface-1"
      >
        <Search aria-hidden className="size-4 shrink-0" />
        <span className="flex-1 text-left collapsed:hidden">Search</span>
        <span className="collapsed:hidden">
          <Shortcut keys="Mod+K" />
        </span>
      </button>
      <ul className="flex flex-col gap-px">
        <Places at="top" />
      </ul>
      <div className="-mx-2 flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto px-2">
        <section
          aria-label="Sources"
          className="flex flex-col low:shrink-0 collapsed:shrink-0"
          style={{ minHeight: leastHeight(sources.length || 1) }}
        >
          <header className="flex items-center justify-between pl-2 collapsed:justify-center collapsed:pl-0">
            <a
              href={hrefTo("/sources")}
              className="rounded text-xs font-medium text-text-tertiary hover:text-text-primary collapsed:hidden"
            >
              Sources
            </a>
            <IconButton
              icon={Plus}
              label="Import something"
              side="right"
              onClick={() => goTo("/imports/new")}
            />
          </header>
          <div className="-mx-2 min-h-0 overflow-y-auto px-2 pt-0.5">
            <SourceList />
          </div>
        </section>
        <ProjectSection />
        <CollectionSection />
      </div>
      <ul>
        <Places at="bottom" />
      </ul>
    </nav>
  );
}

/**
 * Entries without a sidebar value, such as Search everything, match neither "top" nor "bottom" and
 * get no link here.
 */
const Places = ({ at }: { readonly at: ScreenEntry["sidebar"] }) =>
  SCREENS.filter(({ sidebar }) => sidebar === at).map((screen) => <Place key={screen.part} {...screen} />);

function Place({ part, icon: Icon, title }: ScreenEntry) {
  // Home has the empty part, so it is compared like the others. The resulting aria-current isn't
  // what the scrolling looks for: that searches inside sections only, and these links stand
  // outside them.
  const isHere = part === usePlace();
  return (
    <li>
      <a
        href={hrefTo(`/${part}`)}
        aria-current={isHere ? "page" : undefined}
        title={title}
        className={cx(ROW, isHere && "bg-sidebar-accent font-medium text-sidebar-active!")}
      >
        <Icon aria-hidden className="size-4 shrink-0" />
        <span className="collapsed:sr-only">{title}</span>
      </a>
    </li>
  );
}
