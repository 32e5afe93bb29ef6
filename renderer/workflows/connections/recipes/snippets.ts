/** Code that users paste into the other program. The first `{{URL}}` becomes their link. */

export const GOOGLE_FORMS_SCRIPT = `// Halvery: send every response to your inbound link.
// Question titles must be Name, Email and Phone (or change the paths in the link's mapping).
function onFormSubmit(e) {
  var payload = { namedValues: e.namedValues, response_id: String(Date.now()) };
  UrlFetchApp.fetch("{{URL}}", {
    method: "post",
    contentType: "application/json",
    payload: JSON.stringify(payload),
    muteHttpExceptions: true,
  });
}`;

const CALENDLY = "https://api.calendly.com";
const AUTHORIZED = '-H "Authorization: Bearer YOUR_TOKEN"';

export const CALENDLY_COMMANDS = `# 1. Who you are in Calendly (copy resource.uri and resource.current_organization):
curl -s ${AUTHORIZED} ${CALENDLY}/users/me

# 2. Send new bookings to Halvery (one line):
curl -s -X POST ${AUTHORIZED} -H "Content-Type: application/json" ${CALENDLY}/webhook_subscriptions -d '{"url":"{{URL}}","events":["invitee.created"],"organization":"ORGANIZATION_URI","user":"USER_URI","scope":"user"}'`;
