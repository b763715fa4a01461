/*
 * Shows the switch, the address and the state of the model server, all drawn from one cached
 * query. The query reads the stored configuration and, if the server is switched on, adds a fresh
 * look at it. Changes of the switch or the address write the reply of their request into the same
 * cache entry, so the sentence, the switch and the field stay in step.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { RotateCw } from "lucide-react";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import {
  DEFAULT_LOCAL_SERVER_BASE_URL,
  type LocalServerConfigState,
} from "../../../../../shared/models/local-server-state.ts";
import { ask, askForOutcome } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { Switch } from "../../primitives/switch.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { SavedTextField } from "../profile/saved-text-field.tsx";
import { describeLocalServer } from "./describe-local-server.ts";
import { findAddressFault } from "./find-address-fault.ts";

/**
 * The list of models invalidates this key too, so looking for new models there also looks for the
 * server again.
 */
export const LOCAL_SERVER_KEY = ["local-server"];

/** A server for models that the user runs beside Kestrune. Whoever opens the page learns whether it is there now. */
export function LocalServer() {
  const queries = useQueryClient();
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: LOCAL_SERVER_KEY,
    queryFn: lookForServer,
    staleTime: 0,
  });
  const change = useMutation({
    mutationFn: (enabled: boolean) => ask(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, { enabled }),
    // A look that still runs began before the change. Left alone, it could finish later and put
    // the older state over the new one.
    onMutate: () => queries.cancelQueries({ queryKey: LOCAL_SERVER_KEY }),
    onSuccess: (state) => queries.setQueryData(LOCAL_SERVER_KEY, state),
    onError: (failure) => notify("error", `The setting could not be changed. ${explainBriefly(failure)}`),
  });
  const saveAddress = async (address: string) => {
    // Cancelled for the same reason as above. A request that fails rejects through here to the
    // text field, which then keeps what was typed and says why.
    await queries.cancelQueries({ queryKey: LOCAL_SERVER_KEY });
    queries.setQueryData(LOCAL_SERVER_KEY, await ask(AgentIpcChannel.SET_LOCAL_SERVER_ADDRESS, { address }));
  };
  // While a change is under way the switch shows what was wanted. Before the first answer it
  // counts as on.
  const isOn = change.isPending ? change.variables : (data?.enabled ?? true);
  // An earlier finding is held back meanwhile, so the hint says that it is being looked for.
  const isLooking = isOn && (isFetching || change.isPending);
  return (
    <div>
      <Switch
        label="Model server"
        hint={
          <span role="status">
            {error && !isFetching
              ? `It could not be looked for. ${explainBriefly(error)}`
              : describeLocalServer(isOn, isLooking ? null : data?.reachability)}
          </span>
        }
        checked={isOn}
        onChange={change.mutate}
      />
      {isOn && (
        <>
          {data && (
            <SavedTextField
              label="Address"
              hint="Ollama answers at http://127.0.0.1:11434/v1."
              className="mt-3"
              value={data.address ?? data.reachability?.baseUrl ?? DEFAULT_LOCAL_SERVER_BASE_URL}
              findFault={findAddressFault}
              onSave={saveAddress}
            />
          )}
          <Button
            size="small"
            icon={RotateCw}
            busy={isLooking}
            className="mt-3"
            onClick={() => void refetch()}
          >
            Look again
          </Button>
        </>
      )}
    </div>
  );
}

async function lookForServer(): Promise<LocalServerConfigState> {
  const state = await ask(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG);
  // Without this return, a server that is switched off would be looked for as well.
  if (!state.enabled) return state;
  const reachability = await askForOutcome(AgentIpcChannel.REFRESH_LOCAL_SERVER);
  return { ...state, reachability };
}
