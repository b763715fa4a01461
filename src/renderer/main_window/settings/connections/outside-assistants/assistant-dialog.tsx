import { useState } from "react";
import { SettingsLegacyIpcChannel } from "../../../../../../shared/channels/settings-legacy.ts";
import type { ExternalRuntimeStatus } from "../../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { askOlder } from "../../../bridge/ask-older.ts";
import { useModelCatalog } from "../../../models/use-model-catalog.ts";
import { MAKERS } from "../../../outside-assistants/makers.ts";
import { changeAssistant } from "../../../outside-assistants/use-outside-assistants.ts";
import { Labelled, TextField } from "../../../primitives/field.tsx";
import { FormDialog } from "../../../primitives/form-dialog.tsx";
import { Select } from "../../../primitives/select.tsx";
import { KeyField } from "../../tokens/key-field.tsx";
import { unlockSecrets } from "../../tokens/unlock-secrets.ts";
import { useToken } from "../../tokens/use-token.ts";

interface AssistantDialogProps {
  readonly instance: ProviderInstance;
  /** As far as it is known. */
  readonly status: ExternalRuntimeStatus | undefined;
  readonly onClose: () => void;
}

/** Stands for no model of its own: the values of a select must not be empty. */
const ANY = "any";

/** Where an assistant's program is, who pays for its answers, and which model writes them. */
export function AssistantDialog({ instance, status, onClose }: AssistantDialogProps) {
  const { id, displayName, providerKind, executablePath = providerKind } = instance;
  const { name: maker, key: ownKey } = MAKERS[providerKind];
  const [path, setPath] = useState(executablePath);
  const [payer, setPayer] = useState(instance.billingPreference);
  const [key, setKey] = useState("");
  const [model, setModel] = useState(instance.model ?? ANY);
  const models = useModelCatalog().data?.models.filter(({ executionTargetId }) => executionTargetId === id);
  const isPaidByKey = ownKey !== undefined && payer === "api_billed";
  const save = async () => {
    const typed = key.trim();
    if (isPaidByKey && typed) {
      if (!(await unlockSecrets())) return;
      const { service } = ownKey;
      await askOlder(SettingsLegacyIpcChannel.SET_TOKEN, { service, token: typed, userInitiated: true });
    }
    await changeAssistant(instance, {
      executablePath: path.trim() || providerKind,
      billingPreference: payer,
      secretRefs: isPaidByKey ? [ownKey.secretRef] : [],
      model: model === ANY ? undefined : model,
    });
    onClose();
  };
  return (
    <FormDialog
      title={`Set up ${displayName}`}
      submitLabel="Save"
      values={[path, payer, key, model]}
      failure="The changes could not be saved."
      onSubmit={save}
      onClose={onClose}
    >
      <TextField
        label="Program"
        hint="Its whole path, or only its name: then Kestrune looks where programs usually are."
        spellCheck={false}
        value={path}
        onChange={(event) => setPath(event.target.value)}
      />
      {ownKey && (
        <Labelled label="Who pays for its answers" hint={canOnlySubscribe(status) && ONLY_SUBSCRIPTION}>
          {({ id: fieldId }) => (
            <Select
              id={fieldId}
              className="w-full"
              value={payer}
              options={[
                { value: "subscription", label: "My subscription" },
                { value: "api_billed", label: `A key for ${maker}`, disabled: canOnlySubscribe(status) },
              ]}
              onChange={setPayer}
            />
          )}
        </Labelled>
      )}
      {isPaidByKey && <OwnKey maker={maker} {...ownKey} value={key} onChange={setKey} />}
      {models && models.length > 0 && (
        <Labelled label="Model">
          {({ id: fieldId }) => (
            <Select
              id={fieldId}
              className="w-full"
              value={models.some(({ providerModelId }) => providerModelId === model) ? model : ANY}
              options={[
                { value: ANY, label: "Choose it in each conversation" },
                ...models.map(({ providerModelId: value, displayName: label }) => ({ value, label })),
              ]}
              onChange={setModel}
            />
          )}
        </Labelled>
      )}
    </FormDialog>
  );
}

const ONLY_SUBSCRIPTION =
  "On this computer, nothing would keep a program from your other files. Kestrune starts it only when your subscription pays.";

/** Nobody is asked to trust a program that could be started anyway, such as for a key. */
const canOnlySubscribe = (status: ExternalRuntimeStatus | undefined): boolean =>
  status?.launchEligibility?.state === "requires_first_run_consent";

interface OwnKeyProps {
  readonly maker: string;
  readonly service: string;
  readonly page: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
}

function OwnKey({ maker, service, page, value, onChange }: OwnKeyProps) {
  const { data: stored } = useToken(service);
  return (
    <KeyField
      maker={maker}
      page={page}
      value={value}
      onChange={onChange}
      placeholder={stored ? "The stored one stays while this is empty" : undefined}
    />
  );
}
