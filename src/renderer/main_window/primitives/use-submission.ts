import { useMutation } from "@tanstack/react-query";
import { useEffect, useEffectEvent } from "react";

/** Sends a form. Why that failed is forgotten as soon as its values change: it was about the earlier ones. */
export function useSubmission<Variables = void>(
  submit: (variables: Variables) => Promise<unknown>,
  values: unknown,
) {
  const submission = useMutation({
    mutationFn: submit,
    // What was typed may be secret, and goes with its form.
    gcTime: 0,
  });
  const forgetFailure = useEffectEvent(() => submission.isError && submission.reset());
  const written = JSON.stringify(values);
  // biome-ignore lint/correctness/useExhaustiveDependencies: any change of the values
  useEffect(() => void forgetFailure(), [written]);
  return submission;
}
