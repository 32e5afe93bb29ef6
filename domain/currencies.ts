/** Which currency people are paid in where they are. */

const BY_ZONE: [currency: string, zones: RegExp][] = [
  [
    "CAD",
    /^(Canada\/|America\/(Toronto|Vancouver|Edmonton|Winnipeg|Regina|Halifax|St_Johns|Moncton|Montreal|Whitehorse|Yellowknife|Iqaluit|Thunder_Bay|Glace_Bay|Goose_Bay|Calgary)$)/,
  ],
  ["BBD", /^America\/Barbados$/],
  ["JMD", /^(America\/|)Jamaica$/],
  ["TTD", /^America\/Port_of_Spain$/],
  ["BSD", /^America\/Nassau$/],
  ["XCD", /^America\/(Antigua|Dominica|Grenada|St_Kitts|St_Lucia|St_Vincent|Anguilla|Montserrat)$/],
  ["MXN", /^America\/(Mexico_City|Monterrey|Merida|Cancun|Tijuana|Chihuahua|Hermosillo|Mazatlan)$/],
  ["BRL", /^America\/(Sao_Paulo|Bahia|Fortaleza|Recife|Manaus|Belem|Cuiaba|Maceio)$/],
  ["GBP", /^(GB|Europe\/(London|Belfast|Jersey|Guernsey|Isle_of_Man))$/],
  ["CHF", /^Europe\/(Zurich|Vaduz|Busingen)$/],
  ["SEK", /^Europe\/Stockholm$/],
  ["NOK", /^Europe\/Oslo$/],
  ["DKK", /^Europe\/Copenhagen$/],
  [
    "EUR",
    /^Europe\/(Amsterdam|Andorra|Athens|Berlin|Bratislava|Brussels|Dublin|Helsinki|Lisbon|Ljubljana|Luxembourg|Madrid|Malta|Monaco|Paris|Riga|Rome|San_Marino|Sofia|Tallinn|Vatican|Vienna|Vilnius|Zagreb)$/,
  ],
  ["AUD", /^Australia\//],
  ["NZD", /^Pacific\/(Auckland|Chatham)$/],
  ["JPY", /^Asia\/Tokyo$/],
  ["INR", /^Asia\/(Kolkata|Calcutta)$/],
  ["CNY", /^Asia\/(Shanghai|Urumqi)$/],
  ["HKD", /^Asia\/Hong_Kong$/],
  ["SGD", /^Asia\/Singapore$/],
  ["AED", /^Asia\/Dubai$/],
  ["ZAR", /^Africa\/Johannesburg$/],
];

/** A guess, which is "USD" where nothing is known. */
export const currencyAt = (zone: string): string =>
  BY_ZONE.find(([, zones]) => zones.test(zone))?.[0] ?? "USD";
