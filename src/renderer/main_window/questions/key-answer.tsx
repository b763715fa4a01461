/*
 * Answers a question that came up because a model's key is missing. If the service is known, a
 * form takes the key, tries it where the service offers a trial, unlocks the secrets and only then
 * hands the key to AnswerForm to be sent. Otherwise two buttons decline the question or lead to
 * the model settings.
 */
import { useState } from "react";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { Button } from "../primitives/button.tsx";
import { useIsShown } from "../primitives/use-is-shown.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { goTo } from "../routing/route.ts";
import { KeyField } from "../settings/tokens/key-field.tsx";
import { MODEL_SERVICES } from "../settings/tokens/model-services.ts";
import type { TokenService } from "../settings/tokens/token-services.ts";
import { unlockSecrets } from "../settings/tokens/unlock-secrets.ts";
import { AnswerForm } from "./answer-form.tsx";
import { findMissingKey } from "./find-missing-key.ts";
import { useAnswer } from "./use-answer.ts";

/** Takes the key of a model's service, or leads to where any model can be set up. */
export function KeyAnswer({ question }: { readonly question: HITLRequest }) {
  const missing = findMissingKey(question);
  // Finds nothing when the failure names no provider and findMissingKey gives "any", which leads
  // to the two buttons below.
  const service = MODEL_SERVICES.find(({ id }) => id === missing);
  const answer = useAnswer(question);
  if (service) return <KeyForm question={question} service={service} />;
  return (
    <div className="mt-4 flex flex-wrap justify-end gap-2">
      <Button busy={answer.isPending} onClick={() => answer.mutate({ accepted: false })}>
        Not now
      </Button>
      <Button kind="primary" onClick={() => goTo("/settings/models", { back: window.location.hash })}>
        Set up a model
      </Button>
    </div>
  );
}

interface KeyFormProps {
  readonly question: HITLRequest;
  readonly service: TokenService;
}

function KeyForm({ question, service }: KeyFormProps) {
  const { maker, tokenPage, tryFirst } = service;
  const [key, setKey] = useState("");
  const [fault, setFault] = useState<string>();
  /** Who has read that nobody could tell may save it all the same. */
  const [isUntold, setUntold] = useState(false);
  const isShown = useIsShown();
  // Returning undefined tells AnswerForm to send nothing, so each early exit leaves the question
  // open with the typed key still in place.
  const accept = async () => {
    try {
      const given = key.trim();
      // Skipped once the user has been told that the key could not be judged. A service without
      // tryFirst gives undefined too, and the key goes on untested.
      const trial = isUntold ? undefined : await tryFirst?.(given);
      // The trial may outlast the form. If it is gone by then, the key must neither be reported on
      // nor sent.
      if (!isShown.current) return undefined;
      if (trial && trial.outcome !== "accepted") {
        // Only "untold" opens the way to saving without a test; after any other failed outcome the
        // next press tests again.
        setUntold(trial.outcome === "untold");
        setFault(trial.remark);
        return undefined;
      }
      if (!(await unlockSecrets())) return undefined;
      return { data: { inputValue: given, userInitiated: true as const } };
    } catch (error) {
      setFault(`The key could not be saved. ${explainBriefly(error)}`);
      return undefined;
    }
  };
  return (
    <AnswerForm
      question={question}
      acceptLabel={isUntold ? "Save untested" : "Test and save"}
      skipLabel="Not now"
      isReady={key.trim() !== ""}
      accept={accept}
    >
      <KeyField
        maker={maker}
        page={tokenPage}
        value={key}
        error={fault}
        onChange={(typed) => {
          setKey(typed);
          setFault(undefined);
          // The permission to skip the test belongs to the key that was tried, so a changed key
          // has to be tested anew.
          setUntold(false);
        }}
      />
    </AnswerForm>
  );
}
