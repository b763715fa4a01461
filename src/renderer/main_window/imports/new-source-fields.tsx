/*
 * Offers the name and description of a new source, and checks the name against those of the vault.
 * The fields keep no state: each change goes to the draft, and the values come back as props.
 * useNameError gives the message to show beside the name.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { ask } from "../bridge/ask.ts";
import { TextField } from "../primitives/field.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { changeDraft } from "./import-draft.ts";
import { useSettled } from "./use-settled.ts";

export const NAME_TAKEN = "Another source has this name. Choose a different one.";

interface NewSourceFieldsProps {
  readonly name: string;
  readonly nameError: string | null;
  readonly description: string;
}

export const NewSourceFields = ({ name, nameError, description }: NewSourceFieldsProps) => (
  <div className="grid gap-4 sm:grid-cols-[2fr_3fr]">
    <TextField
      label="Name"
      value={name}
      error={nameError}
      onChange={(event) => changeDraft({ name: event.target.value })}
    />
    <TextField
      label="Description"
      value={description}
      placeholder="Optional"
      onChange={(event) => changeDraft({ description: event.target.value })}
    />
  </div>
);

/** Why a new source can't have this name. */
export function useNameError(typed: string): string | null {
  // Null means only that nothing is known against the name: it is also the result while the first
  // check is running or after it has failed.
  const { id: vaultId } = useVault();
  const name = useSettled(typed.trim());
  // The answer for the previous name stays until the new one has come, so that the message doesn't
  // flicker. For that moment it can be about the earlier name.
  const { data } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "is-name-taken", name],
    queryFn: () => ask(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, { vaultId, name }),
    enabled: name !== "",
    placeholderData: keepPreviousData,
  });
  // Looks at what is typed now, not at the settled name, so an emptied field is reported at once
  // and no older answer shows through.
  if (!typed.trim()) return "A source needs a name.";
  return data?.exists ? NAME_TAKEN : null;
}
