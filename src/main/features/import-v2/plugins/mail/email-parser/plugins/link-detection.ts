/** Of services that send newsletters and count who follows a link. */
export const DEFAULT_TRACKING_DOMAINS: readonly string[] = [
  "awstrack.me",
  "cmail19.com",
  "cmail20.com",
  "createsend.com",
  "createsend1.com",
  "exacttarget.com",
  "hubspotlinks.com",
  "klclick.com",
  "list-manage.com",
  "mailchi.mp",
  "mailgun.org",
  "mandrillapp.com",
  "mjt.lu",
  "sendgrid.net",
  "sendibt2.com",
  "sendibt3.com",
  "sparkpostmail.com",
];

const UNSUBSCRIBE =
  /unsubscri|opt[-_ ]?out|manage[-_ ]?(?:your[-_ ]?)?(?:e-?mail[-_ ]?)?(?:preferences|subscription)|abmelden|abbestellen|désabonner|désinscri|darse de baja|cancelar suscripci|退订|配信停止/i;

/** Whether a link leads to one of the domains, or below it. */
export function isTrackingLink(href: string, domains: readonly string[]): boolean {
  const host = URL.parse(href.trim())?.hostname;
  if (!host) return false;
  return domains.some((domain) => host === domain.toLowerCase() || host.endsWith(`.${domain.toLowerCase()}`));
}

export function isUnsubscribeLink(href: string, text: string): boolean {
  return UNSUBSCRIBE.test(href) || UNSUBSCRIBE.test(text);
}
