/*
 * Lays out the page about the user's data: where it lies, how to export it, whether web previews
 * are fetched, what space the vaults take and how to delete. The list of vaults drives the first
 * group, with a skeleton until it arrives and then a row for the application's own folder and one
 * for each vault. The other groups don't wait for that list. Exporting and opening folders are
 * handed to helpers, so the page keeps no state of its own.
 */
import { FolderOpen, FolderOutput } from "lucide-react";
import { askToExportEverything } from "../../exports/export-request.ts";
import { Button } from "../../primitives/button.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { useAccount } from "../../queries/account.ts";
import { useVaults } from "../../queries/vaults.ts";
import { hrefTo } from "../../routing/route.ts";
import { VaultSpace } from "../../storage/vault-space.tsx";
import { VaultPlace } from "../../vaults/folder-path.tsx";
import { openFolder } from "../../vaults/folders.ts";
import { FlagSwitch } from "../flag-switch.tsx";
import { SettingGroup, SettingRow, SettingsPage } from "../setting-list.tsx";
import { ClearData } from "./clear-data.tsx";
import { folderOf } from "./folder-of.ts";

/**
 * An empty list of vaults is a loaded one: the skeleton goes and no folder rows appear, but the
 * sentence with the link to the vaults stays.
 */
export function DataSettings() {
  const { data: vaults } = useVaults(useAccount().user.id);
  // The application's own folder is derived from the first vault alone. While the list is loading,
  // or if it is empty, this is undefined and the row is left out, so no button appears without a
  // path to open.
  const ownFolder = vaults?.[0] && folderOf(vaults[0]);
  return (
    <SettingsPage
      title="Your data"
      description="Everything lies on this computer. Nobody else has a copy, so include these folders in your backups."
    >
      <SettingGroup title="Where it lies">
        {!vaults && <Skeleton className="h-20" />}
        {ownFolder && (
          <SettingRow label="Kestrune" hint="The entries of your vaults, your profile and your settings">
            <OpenButton of="Kestrune" path={ownFolder} />
          </SettingRow>
        )}
        {vaults?.map((vault) => (
          <SettingRow key={vault.id} label={`Files of ${vault.name}`} hint={<VaultPlace vault={vault} />}>
            <OpenButton of={vault.name} path={vault.dataPath} />
          </SettingRow>
        ))}
        <p className="text-text-tertiary">
          Vaults can be moved, renamed and deleted under{" "}
          <a href={hrefTo("/vaults")} className="text-text-link underline underline-offset-2">
            Vaults
          </a>
          .
        </p>
      </SettingGroup>
      <SettingGroup title="Taking it along">
        <SettingRow
          label="All entries, and what you have written in projects"
          hint="As files that other programs can read."
        >
          <Button icon={FolderOutput} onClick={askToExportEverything}>
            Export everything
          </Button>
        </SettingRow>
      </SettingGroup>
      <SettingGroup title="Web pages">
        <FlagSwitch
          flag="link-previews-enabled"
          label="Fetch previews of web pages"
          hint="Only when you ask for one. The site then learns that somebody at your address looks at the page. If this is off, nothing is fetched, and the previews that you have stay."
        />
      </SettingGroup>
      <VaultSpace />
      <ClearData />
    </SettingsPage>
  );
}

/**
 * The visible text is the same on each of these buttons, so the accessible name says whose folder
 * it is. For a vault named "Home" it reads "Open the folder of Home".
 */
const OpenButton = ({ of, path }: { of: string; path: string }) => (
  <Button icon={FolderOpen} aria-label={`Open the folder of ${of}`} onClick={() => openFolder(path)}>
    Open folder
  </Button>
);
