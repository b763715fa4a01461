/*
 * Offers the ways to get a model: a key for a service, a model on this computer, or an assistant
 * that is connected in the settings. Two pieces of state decide what is open, the service whose
 * key is being added and whether the local choices are shown. Nothing here checks whether a model
 * has turned up. The parent takes the section away, and its unmounting is what leads to `onDone`.
 */
import { Brain } from "lucide-react";
import { type Ref, useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../primitives/button.tsx";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";
import { hrefTo } from "../../routing/route.ts";
import { LocalGemma } from "../../settings/models/local-gemma.tsx";
import { LocalServer } from "../../settings/models/local-server.tsx";
import { AddTokenDialog } from "../../settings/tokens/add-token-dialog.tsx";
import { MODEL_SERVICES } from "../../settings/tokens/model-services.ts";
import type { TokenService } from "../../settings/tokens/token-services.ts";

interface ModelSetupProps {
  readonly ref: Ref<HTMLElement>;
  /** Whether somebody has written something already. */
  readonly hasDraft: boolean;
  /** There is a model, and one can write on. */
  readonly onDone: () => void;
}

/** Stands above the field as long as nobody could answer. It leaves by itself once there is a model. */
export function ModelSetup({ ref, hasDraft, onDone }: ModelSetupProps) {
  // Calls the `onDone` of the latest render, so the effect below can do without it as a
  // dependency.
  const leave = useEffectEvent(onDone);
  // The effect does nothing on mounting, it just returns its cleanup. With `onDone` as a
  // dependency, that cleanup would also run whenever the parent passed a new function, and would
  // report the end while the section still stands. `onceFocusReturned` gets the callback instead
  // of it being called at once.
  useEffect(() => () => onceFocusReturned(leave), []);
  // Null means that no dialog is open. Closing the dialog sets it back, whether or not a key was
  // added.
  const [service, setService] = useState<TokenService | null>(null);
  // Goes from false to true and not back. The two local panels are mounted just from then on, in
  // place of the sentence that offers them.
  const [isHere, setHere] = useState(false);
  // The link to the settings hands over the current hash as the place to come back to. It is read
  // at each render.
  return (
    <section
      ref={ref}
      aria-label="Set up a model"
      className="rounded-xl border border-border-default bg-surface-1 p-4"
    >
      <div className="flex gap-3">
        <Brain aria-hidden className="mt-0.5 size-5 shrink-0 text-accent-primary tight:hidden" />
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold">The assistant needs a language model</h2>
          <p className="mt-1 text-text-secondary">
            One on the internet answers at once. You need a key from its maker, who gets your questions and
            what is read for them. {hasDraft && "What you have written stays here."}
          </p>
          <div className="mt-3 flex flex-wrap gap-2">
            {MODEL_SERVICES.map((each) => (
              <Button key={each.id} onClick={() => setService(each)} aria-label={`Add key for ${each.maker}`}>
                {each.name}
              </Button>
            ))}
          </div>
          {isHere ? (
            <div className="mt-4 flex flex-col gap-5 border-t border-border-subtle pt-4">
              <LocalServer />
              <LocalGemma />
            </div>
          ) : (
            <p className="mt-3 text-text-secondary">
              Or{" "}
              <button
                type="button"
                className="text-text-link underline underline-offset-2"
                onClick={() => setHere(true)}
              >
                use a model on this computer
              </button>
              : nothing leaves it, and answers cost nothing.
            </p>
          )}
          <p className="mt-3 text-text-secondary">
            Do you have Codex or Claude Code?{" "}
            <a
              href={hrefTo("/settings/connections", { back: window.location.hash })}
              className="text-text-link underline underline-offset-2"
            >
              Let it answer
            </a>
            , with the subscription that you pay already.
          </p>
        </div>
      </div>
      {service && <AddTokenDialog service={service} replaces={false} onClose={() => setService(null)} />}
    </section>
  );
}
