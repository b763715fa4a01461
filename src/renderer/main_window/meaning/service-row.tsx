/*
 * Offers one cloud service as the reader of the user's entries: a row, and a dialog that takes the
 * key for it. The row keeps only whether the dialog is open. The dialog holds the typed text,
 * hands it to `takeService` and closes once that succeeds. Whether the service was in use when the
 * dialog opened decides its wording and whether a key must be typed.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import type { EmbeddingCoverage } from "../../../main/services/embeddings/embedding-channel-config.ts";
import { askOlder } from "../bridge/ask-older.ts";
import { notify } from "../notifications/notify.ts";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useIsShown } from "../primitives/use-is-shown.ts";
import { useAccount } from "../queries/account.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { KeyField } from "../settings/tokens/key-field.tsx";
import { takeService } from "./choose-model.ts";
import type { CloudService } from "./cloud-services.ts";
import { Consequence } from "./consequence.tsx";
import { ModelRow } from "./model-row.tsx";

interface ServiceRowProps {
  readonly service: CloudService;
  readonly coverage: EmbeddingCoverage;
}

export function ServiceRow({ service, coverage }: ServiceRowProps) {
  const { id, name, maker } = service;
  // The dialog is mounted only while this is true, so each opening starts with an empty field and
  // looks anew at whether the service is in use.
  const [isChoosing, setChoosing] = useState(false);
  return (
    <>
      <ModelRow
        provider={id}
        coverage={coverage}
        label={name}
        hint={`Your entries and searches are sent to ${maker}, which may charge you for it. Quick, also on a slow computer.`}
        changeLabel="Change key"
        onChoose={() => setChoosing(true)}
      />
      {isChoosing && (
        <ServiceDialog service={service} coverage={coverage} onClose={() => setChoosing(false)} />
      )}
    </>
  );
}

function ServiceDialog({ service, coverage, onClose }: ServiceRowProps & { onClose: () => void }) {
  const { id, name, maker, keyPage } = service;
  const { id: userId } = useAccount().user;
  // It may get there while the dialog is still open.
  const [isInUse] = useState(coverage.model?.provider === id);
  const [key, setKey] = useState("");
  const isShown = useIsShown();
  // Only whether something is stored matters here: it allows an empty field and shows the
  // placeholder, both just for a service that isn't in use yet.
  const { data: stored } = useQuery({
    queryKey: [QueryFamily.TOKENS, id],
    queryFn: () => askOlder(SettingsLegacyIpcChannel.GET_TOKEN_METADATA, { service: id }),
  });
  // Spaces alone count as no key, and " abc " is handed on as "abc".
  const typed = key.trim();
  const use = async () => {
    // `isShown` is read through a function, so `takeService` sees whether the dialog is still
    // there at that moment, not at the time of the click. A falsy result leaves the dialog open
    // and tells nothing.
    if (!(await takeService(userId, service, typed, () => isShown.current))) return;
    notify(
      "success",
      isInUse ? `The new key for ${maker} works.` : `${name} reads your entries from now on.`,
    );
    onClose();
  };
  // With an empty field, a service with a stored key can be taken into use, but one already in use
  // can't be submitted, as there would be no new key to change to.
  return (
    <FormDialog
      title={isInUse ? `Change the key for ${maker}` : `Let ${name} read your entries?`}
      description={
        !isInUse && (
          <>
            <p>
              Kestrune sends the entries of your sources to {maker} over the internet, and later what you
              search for. Sources that you keep from the assistant stay here. What {maker} does with them is
              up to its terms, and it may charge your account.
            </p>
            <Consequence />
          </>
        )
      }
      submitLabel={isInUse ? "Test and save" : "Test and use"}
      values={key}
      isReady={typed !== "" || (!isInUse && Boolean(stored))}
      failure={isInUse ? "The key was not changed." : `${name} is not in use yet.`}
      onSubmit={use}
      onClose={onClose}
    >
      <KeyField
        maker={maker}
        page={keyPage}
        placeholder={stored && !isInUse ? "The stored key" : undefined}
        value={key}
        onChange={setKey}
      />
    </FormDialog>
  );
}
