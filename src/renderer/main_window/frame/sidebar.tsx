import { Plus, Search } from "lucide-react";
import { useEffect, useRef } from "react";
import { useStore } from "../bridge/store.ts";
import { CollectionSection } from "../collections/collection-section.tsx";
import { openPalette } from "../palette/palette-state.ts";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Shortcut } from "../primitives/shortcut.tsx";
import { ProjectSection } from "../projects/project-section.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { goTo, hrefTo, useRoute } from "../routing/route.ts";
import { SourceList } from "../sources/source-list.tsx";
import { VaultSwitcher } from "../vaults/vault-switcher.tsx";
import { SCREENS, type ScreenEntry } from "./screens.ts";
import { leastHeight } from "./sidebar-section.tsx";
import { sidebarCollapsed } from "./sidebar-state.ts";

const ROW =
  "flex h-8 w-full items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors hover:bg-sidebar-accent hover:text-text-primary collapsed:justify-center";

const WITHIN_ITS_LIST = { block: "nearest", container: "nearest" } as const;

export function Sidebar() {
  const isCollapsed = useStore(sidebarCollapsed);
  const { data: sources = [] } = useDatastores();
  const nav = useRef<HTMLElement>(null);
  const { path } = useRoute();
  const isListed = sources.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each place, and the list once it is there, has another link
  useEffect(() => {
    nav.current!.querySelector("section [aria-current]")?.scrollIntoView(WITHIN_ITS_LIST);
  }, [path, isListed]);
  return (
    <nav
      ref={nav}
      aria-label="Main"
      data-collapsed={isCollapsed}
      className="sidebar flex flex-col gap-3 overflow-x-hidden overflow-y-auto border-r border-border-subtle bg-sidebar px-2 pt-2 pb-2 text-left [scrollbar-width:none] *:shrink-0 tight:px-1"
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
      <div className="-mx-2 flex min-h-28 flex-1 flex-col gap-3 overflow-y-auto px-2 collapsed:[scrollbar-width:none]">
        <section
          aria-label="Sources"
          className="flex flex-col"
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
          <div className="-mx-2 min-h-0 overflow-y-auto px-2 pt-0.5 collapsed:[scrollbar-width:none]">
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

const Places = ({ at }: { readonly at: ScreenEntry["sidebar"] }) =>
  SCREENS.filter(({ sidebar }) => sidebar === at).map((screen) => <Place key={screen.part} {...screen} />);

function Place({ part, icon: Icon, title }: ScreenEntry) {
  const [currentPart = ""] = useRoute().parts;
  const isHere = part === currentPart;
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
