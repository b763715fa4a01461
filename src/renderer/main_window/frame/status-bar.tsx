import { HardDrive } from "lucide-react";
import { ImportIndicator } from "../imports/import-indicator.tsx";
import { NotificationsButton } from "../notifications/notifications-button.tsx";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";
import { GoingBackIndicator } from "../sources/history/going-back-indicator.tsx";
import { SpaceHint } from "../storage/space-hint.tsx";
import { UpdateIndicator } from "../updates/update-indicator.tsx";
import { RebuildIndicator } from "../vaults/rebuild-indicator.tsx";

/** What goes on, whatever screen is shown. */
export function StatusBar() {
  const { dataPath } = useVault();
  return (
    <footer className="flex h-7 items-center gap-3 border-t border-border-subtle bg-sidebar px-3 text-xs text-text-tertiary">
      <a
        href={hrefTo("/vaults")}
        className="flex min-w-0 items-center gap-1.5 rounded hover:text-text-primary"
      >
        <HardDrive aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate" title={dataPath}>
          On this computer
        </span>
      </a>
      <div className="flex-1" />
      <RebuildIndicator />
      <SpaceHint />
      <GoingBackIndicator />
      <ImportIndicator />
      <UpdateIndicator />
      <NotificationsButton />
    </footer>
  );
}
