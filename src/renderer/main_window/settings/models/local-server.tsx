import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { RotateCw } from "lucide-react";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type {
  LocalServerConfigState,
  LocalServerReachabilityWire,
} from "../../../../../shared/models/local-server-state.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { Switch } from "../../primitives/switch.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { describeLocalServer } from "./describe-local-server.ts";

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
    mutationFn: (enabled: boolean) =>
      ask<LocalServerConfigState>(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, { enabled }),
    onMutate: () => queries.cancelQueries({ queryKey: LOCAL_SERVER_KEY }),
    onSuccess: (state) => queries.setQueryData(LOCAL_SERVER_KEY, state),
    onError: (failure) => notify("error", `The setting could not be changed. ${explainBriefly(failure)}`),
  });
  const isOn = change.isPending ? change.variables : (data?.enabled ?? true);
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
        <Button size="small" icon={RotateCw} busy={isLooking} className="mt-3" onClick={() => void refetch()}>
          Look again
        </Button>
      )}
    </div>
  );
}

async function lookForServer(): Promise<LocalServerConfigState> {
  const state = await ask<LocalServerConfigState>(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG);
  if (!state.enabled) return state;
  const reachability = await ask<LocalServerReachabilityWire>(AgentIpcChannel.REFRESH_LOCAL_SERVER);
  return { ...state, reachability };
}
