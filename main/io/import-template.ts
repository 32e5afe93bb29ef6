/** An example file for imports of contacts. */

const LINES = [
  "First name,Last name,Email,Phone,Phone 2,Company,Position,Address,City,Province,Postal code,Country,Source,Notes",
  "Maya,Torres,maya.torres@example.com,+14155550142,+14155550187,Bayside Studio,Senior Director,480 Howard St,San Francisco,California,94105,United States,Referral,Met at the spring trade fair",
  "Owen,Clarke,owen.clarke@example.com,+14165550119,,Maple Street Realty,Broker,75 Queen St W,Toronto,Ontario,M5H 2N2,Canada,Direct outreach,",
];

export const IMPORT_TEMPLATE = LINES.map((line) => `${line}\r\n`).join("");
