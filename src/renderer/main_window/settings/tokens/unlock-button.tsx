/*
 * A button that unlocks the secrets and tells its owner once they are open. It shows as busy
 * meanwhile, also while the user is being asked for consent.
 */
import { useMutation } from "@tanstack/react-query";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { unlockSecrets } from "./unlock-secrets.ts";

interface UnlockButtonProps {
  readonly size?: "small";
  readonly onUnlocked?: () => void;
}

/** For what waits for the user's keys. */
export function UnlockButton({ size, onUnlocked }: UnlockButtonProps) {
  const unlock = useMutation({
    mutationFn: unlockSecrets,
    // False means that the user declined: no callback and no message, as nothing failed.
    onSuccess: (isOpen) => isOpen && onUnlocked?.(),
    onError: (error) => notify("error", `Your keys could not be unlocked. ${explainBriefly(error)}`),
  });
  return (
    <Button size={size} busy={unlock.isPending} onClick={() => unlock.mutate()}>
      Unlock
    </Button>
  );
}
