/*
 * Puts the question that seekAgreement leaves in agreementRequest before the user. The answer goes
 * back through the request itself: it settles the promise on which seekAgreement waits, which then
 * empties the store, and with that the dialog disappears. An answer is a reach, or null for a
 * refusal. Nothing is recorded here.
 */
import { useEffect, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { AddressLink } from "../content/links/address-link.tsx";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { agreementRequest } from "./agreement.ts";
import { MAKERS } from "./makers.ts";

/** Says what an assistant outside gets and what it could do, before it gets anything. */
export function AgreementDialog() {
  const request = useStore(agreementRequest);
  // If the dialog is unmounted with a question still open, that counts as a refusal; otherwise
  // seekAgreement would wait forever. The cleanup reads the store when it runs, so it finds the
  // request of that moment and needs no dependencies. Answering one that is already settled
  // changes nothing.
  useEffect(() => () => agreementRequest.value?.answer(null), []);
  return request && <AgreementQuestion {...request} />;
}

/**
 * The kinds are those still missing, so the question shrinks with them: with "local_runtime_trust"
 * alone, the list of what the maker gets is left out and only the trust is asked for.
 */
function AgreementQuestion({ instance, kinds, answer }: NonNullable<typeof agreementRequest.value>) {
  const [isTrusted, setTrusted] = useState(false);
  // Left unticked, the answer is "vault_provider", which reaches beyond this conversation; ticked,
  // it is "thread". The one reach holds for all the kinds asked about.
  const [isForOne, setForOne] = useState(false);
  const { displayName } = instance;
  const { name: maker, terms } = MAKERS[instance.providerKind];
  // Where trust is asked for, the dialog isn't ready to be confirmed until its box is ticked.
  // Without that question it is ready from the start.
  const needsTrust = kinds.includes("local_runtime_trust");
  const getsTexts = kinds.includes("data_egress");
  return (
    <ConfirmDialog
      title={`Let ${displayName} answer?`}
      consequence={getsTexts && `${maker} gets all that ${displayName} reads for its answers.`}
      danger={false}
      isReady={isTrusted || !needsTrust}
      confirmLabel={`Let ${displayName} answer`}
      failure="Your answer could not be kept."
      onConfirm={async () => answer(isForOne ? "thread" : "vault_provider")}
      onClose={() => answer(null)}
    >
      {getsTexts && (
        <div className="text-text-secondary">
          <ul className="list-disc pl-5">
            <li>What you write and attach</li>
            <li>What was said before in the conversation</li>
            <li>What it looks up in your vault, out of what the conversation may read</li>
          </ul>
          <p className="mt-2">Before it changes something, you are asked.</p>
          {terms && (
            <p className="mt-2">
              Your subscription pays. {maker} hasn’t confirmed to Kestrune that it may do so in other
              applications: please look into{" "}
              <AddressLink url={terms} className="text-accent-primary hover:underline">
                its terms
              </AddressLink>{" "}
              first.
            </p>
          )}
        </div>
      )}
      {needsTrust && (
        <CheckboxField
          label={`I trust ${displayName} on this computer`}
          hint="It runs with your own rights. Kestrune switches off its access to files, commands and the web, but the system doesn’t hold it to that."
          checked={isTrusted}
          onChange={setTrusted}
        />
      )}
      <CheckboxField
        label="Only in this conversation"
        hint="You are asked again in others."
        checked={isForOne}
        onChange={setForOne}
      />
    </ConfirmDialog>
  );
}
