import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { TextField } from "../primitives/field.tsx";
import { explainProblem } from "../problems/explain-problem.ts";
import { useVault } from "../queries/vault-context.ts";
import { renameSource } from "./change-source.ts";

export function RenameDialog({ datastore, onClose }: { datastore: UiDatastore; onClose: () => void }) {
  const vault = useVault();
  const [name, setName] = useState(datastore.name);
  const renaming = useMutation({
    mutationFn: () => renameSource(vault.id, datastore, name.trim()),
    onSuccess: onClose,
  });
  return (
    <Dialog
      title="Rename source"
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            kind="primary"
            type="submit"
            form="rename-source"
            disabled={!name.trim()}
            busy={renaming.isPending}
          >
            Rename
          </Button>
        </>
      }
    >
      <form
        id="rename-source"
        onSubmit={(event) => {
          event.preventDefault();
          if (name.trim() === datastore.name) onClose();
          else if (name.trim()) renaming.mutate();
        }}
      >
        <TextField
          label="Name"
          value={name}
          autoFocus
          onFocus={(event) => event.target.select()}
          onChange={(event) => setName(event.target.value)}
          error={renaming.isError ? explainProblem(renaming.error).reason : null}
        />
      </form>
    </Dialog>
  );
}
