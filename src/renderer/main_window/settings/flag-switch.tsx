/*
 * Draws one switch for one feature flag of the signed-in user. The value shown comes from the
 * shared flag store, while a change goes out as a request to the main process. Nothing here writes
 * to the store itself.
 */
import { useMutation } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { SettingsIpcChannel } from "../../../../shared/channels/settings.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import { Switch } from "../primitives/switch.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useAccount } from "../queries/account.ts";
import { featureFlags } from "../queries/feature-flags.ts";

interface FlagSwitchProps {
  readonly flag: string;
  readonly label: string;
  readonly hint?: ReactNode;
}

/** Switches a feature on and off, for this user. */
export function FlagSwitch({ flag, label, hint }: FlagSwitchProps) {
  const { id: userId } = useAccount().user;
  // A flag that the store doesn't know counts as off.
  const isOn = useStore(featureFlags)[flag] === true;
  const change = useMutation({
    mutationFn: (value: boolean) => ask(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag, value }),
    onError: (error) => notify("error", `The setting could not be changed. ${explainBriefly(error)}`),
  });
  // While a request runs, the switch shows the value asked for. After that it shows the store
  // again, so a refused change springs back.
  return (
    <Switch
      label={label}
      hint={hint}
      checked={change.isPending ? change.variables : isOn}
      onChange={change.mutate}
    />
  );
}
