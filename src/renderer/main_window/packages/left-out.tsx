/** What a package lacks of what was chosen: a line for each reason. */
export const LeftOut = ({ reasons }: { readonly reasons: readonly string[] }) =>
  reasons.length > 0 && (
    <div className="mt-3">
      <p className="font-medium">Left out</p>
      <ul className="list-inside list-disc text-text-secondary">
        {reasons.map((reason) => (
          <li key={reason}>{reason}</li>
        ))}
      </ul>
    </div>
  );
