import { useState } from "react";
import { notify } from "../notifications/notify.ts";
import { Button, type ButtonProps } from "../primitives/button.tsx";
import { restartIntoUpdate } from "./update-status.ts";

/** Restarts the application into the version that is ready. */
export function RestartButton(button: Pick<ButtonProps, "kind" | "size" | "className">) {
  const [isRestarting, setRestarting] = useState(false);
  const restart = () => {
    setRestarting(true);
    restartIntoUpdate().catch(() => {
      setRestarting(false);
      notify("error", "The update could not be installed. Close Kestrune and open it again.");
    });
  };
  return (
    <Button {...button} disabled={isRestarting} onClick={restart}>
      Restart
    </Button>
  );
}
