import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { TextField } from "../primitives/field.tsx";

interface VaultNameFieldProps {
  readonly label?: string;
  readonly hint?: string;
  readonly name: string;
  readonly autoFocus?: boolean;
  readonly onChange: (name: string) => void;
}

/** Says what is wrong with a name as soon as something was typed. */
export function VaultNameField({ label = "Name", hint, name, autoFocus, onChange }: VaultNameFieldProps) {
  const [isTyped, setTyped] = useState(false);
  return (
    <TextField
      label={label}
      hint={hint}
      value={name}
      autoFocus={autoFocus}
      autoComplete="off"
      spellCheck={false}
      error={isTyped ? validateVaultName(name) : null}
      onChange={(event) => {
        setTyped(true);
        onChange(event.target.value);
      }}
    />
  );
}
