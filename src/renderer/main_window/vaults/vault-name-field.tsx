import { useState } from "react";
import { validateVaultName } from "../../../../shared/vaults/validate-vault-name.ts";
import { TextField } from "../primitives/field.tsx";

interface VaultNameFieldProps {
  readonly name: string;
  readonly onChange: (name: string) => void;
}

/** Says what is wrong with a name as soon as something was typed. A name that is there can be typed over. */
export function VaultNameField({ name, onChange }: VaultNameFieldProps) {
  const [isTyped, setTyped] = useState(false);
  return (
    <TextField
      label="Name"
      value={name}
      autoFocus
      autoComplete="off"
      spellCheck={false}
      error={isTyped ? validateVaultName(name) : null}
      onFocus={(event) => event.target.select()}
      onChange={(event) => {
        setTyped(true);
        onChange(event.target.value);
      }}
    />
  );
}
