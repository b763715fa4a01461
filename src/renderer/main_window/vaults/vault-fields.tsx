import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { FolderField } from "./folder-field.tsx";
import { FolderPath, VaultPlace } from "./folder-path.tsx";
import { VaultNameField } from "./vault-name-field.tsx";

/** What the user decides about a new vault. */
export interface VaultChoice {
  readonly name: string;
  /** Missing: the one that Kestrune makes. */
  readonly folder?: string | undefined;
}

interface VaultFieldsProps extends VaultChoice {
  /** It is there already, such as that of the first start. */
  readonly vault?: VaultInfo | null;
  readonly onChange: (change: Partial<VaultChoice>) => void;
}

export const VaultFields = ({ name, folder, vault, onChange }: VaultFieldsProps) => (
  <>
    <VaultNameField name={name} onChange={(name) => onChange({ name })} />
    <FolderField
      label="Folder for imported files"
      hint="To keep them on another drive, choose an empty folder there. One that a cloud service synchronises would send them away from this computer."
      onReset={folder ? () => onChange({ folder: undefined }) : undefined}
      onChoose={(folder) => onChange({ folder })}
    >
      {folder ? <FolderPath path={folder} /> : vault ? <VaultPlace vault={vault} /> : "Kestrune’s own folder"}
    </FolderField>
  </>
);
