export { OtherCountriesNote } from "./settings/other-countries.tsx";
