import { useMutation } from "@tanstack/react-query";
import { notify } from "../notifications/notify.ts";
import { Button, type ButtonProps } from "../primitives/button.tsx";
import { restartIntoUpdate } from "./update-status.ts";

/** Restarts the application into the version that is ready. The main part says so, and takes no second order. */
export function RestartButton(button: Pick<ButtonProps, "kind" | "size" | "className">) {
  const restart = useMutation({
    mutationFn: restartIntoUpdate,
    onError: () =>
      notify("error", "The update could not be installed. Close Kestrune and open it again, then try again."),
  });
  return (
    <Button {...button} busy={restart.isPending} onClick={() => restart.mutate()}>
      Restart
    </Button>
  );
}
