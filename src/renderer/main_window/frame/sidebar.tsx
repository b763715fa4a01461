import { Activity, Download, House, Library, type LucideIcon, Plus, Search, Settings } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { openPalette } from "../palette/palette-state.ts";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Shortcut } from "../primitives/shortcut.tsx";
import { goTo, hrefTo, useRoute } from "../routing/route.ts";
import { SourceList } from "../sources/source-list.tsx";
import { VaultSwitcher } from "../vaults/vault-switcher.tsx";
import { sidebarCollapsed } from "./sidebar-state.ts";

const ROW =
  "flex h-8 w-full items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors hover:bg-sidebar-accent hover:text-text-primary collapsed:justify-center";

export function Sidebar() {
  const isCollapsed = useStore(sidebarCollapsed);
  return (
    <nav
      aria-label="Main"
      data-collapsed={isCollapsed}
      className="sidebar flex flex-col gap-3 border-r border-border-subtle bg-sidebar px-2 pt-2 pb-2"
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
        <Place to="" icon={House} label="Home" />
        <Place to="browse" icon={Library} label="Browse" />
        <Place to="imports" icon={Download} label="Imports" />
        <Place to="activity" icon={Activity} label="Activity" />
      </ul>
      <section aria-label="Sources" className="flex min-h-0 flex-1 flex-col">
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
        <div className="-mx-2 min-h-0 flex-1 overflow-y-auto px-2 pt-0.5">
          <SourceList />
        </div>
      </section>
      <ul>
        <Place to="settings" icon={Settings} label="Settings" />
      </ul>
    </nav>
  );
}

function Place({ to, icon: Icon, label }: { to: string; icon: LucideIcon; label: string }) {
  const [part = ""] = useRoute().parts;
  const isHere = part === to;
  return (
    <li>
      <a
        href={hrefTo(`/${to}`)}
        aria-current={isHere ? "page" : undefined}
        title={label}
        className={cx(ROW, isHere && "bg-sidebar-accent font-medium text-sidebar-active!")}
      >
        <Icon aria-hidden className="size-4 shrink-0" />
        <span className="collapsed:sr-only">{label}</span>
      </a>
    </li>
  );
}
