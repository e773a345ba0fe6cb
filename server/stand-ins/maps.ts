type Named = { latitude: number; longitude: number; road: string; city: string; country: string };

const PLACES: Named[] = [
  { latitude: 52.52, longitude: 13.405, road: 'Spandauer Straße', city: 'Berlin', country: 'Germany' },
  { latitude: 48.8584, longitude: 2.2945, road: 'Avenue Gustave Eiffel', city: 'Paris', country: 'France' },
  { latitude: 51.5074, longitude: -0.1278, road: 'Whitehall', city: 'London', country: 'United Kingdom' },
  { latitude: 59.3293, longitude: 18.0686, road: 'Slottsbacken', city: 'Stockholm', country: 'Sweden' },
  { latitude: 14.6928, longitude: -17.4467, road: 'Avenue Pasteur', city: 'Dakar', country: 'Senegal' },
  { latitude: 40.7128, longitude: -74.006, road: 'Broadway', city: 'New York', country: 'United States' },
];
/** in degrees */
const NEAR = 0.3;

/** Answers as Nominatim does. */
export function nameOfPlace(query: URLSearchParams) {
  const [latitude, longitude] = [Number(query.get('lat')), Number(query.get('lon'))];
  const found = PLACES.find((place) => Math.abs(place.latitude - latitude) < NEAR && Math.abs(place.longitude - longitude) < NEAR);
  if (!found) return { error: 'Unable to geocode' };
  const { road, city, country } = found;
  return { display_name: `${road}, ${city}, ${country}`, address: { road, city, country } };
}

const numberIn = (query: URLSearchParams, name: string, least: number, most: number, missing: number) => {
  const value = Number(query.get(name) ?? missing);
  return Number.isFinite(value) ? Math.min(most, Math.max(least, value)) : missing;
};

/** No real map: streets, a park and a river that lie where the coordinates put them, so that near places look alike. */
export function drawMap(query: URLSearchParams): string {
  const [width, height] = [numberIn(query, 'width', 50, 2000, 300), numberIn(query, 'height', 50, 2000, 150)];
  const [latitude, longitude] = [numberIn(query, 'lat', -90, 90, 0), numberIn(query, 'lon', -180, 180, 0)];
  // Points on the ground for one of the picture, at the zoom that people know from street maps.
  const scale = 2 ** numberIn(query, 'zoom', 1, 20, 15) / 120;
  const [east, south] = [longitude * scale, -latitude * scale * 1.6];
  const lines = (offset: number, length: number, gap: number) =>
    Array.from({ length: Math.ceil(length / gap) + 1 }, (_, at) => at * gap - (((offset % gap) + gap) % gap));
  const streets = [
    ...lines(east, width, 46).map((x) => `M${x} 0l14 ${height}`),
    ...lines(south, height, 38).map((y) => `M0 ${y}L${width} ${y - 12}`),
  ].join('');
  const [x, y] = [width / 2, height / 2];
  const river = `M0 ${y + 40}Q${width / 3} ${y + 5} ${width / 1.6} ${y + 45}T${width} ${y + 10}`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">
<rect width="100%" height="100%" fill="#eef0ea"/><rect x="${width * 0.62}" y="${height * 0.08}" width="${width * 0.24}" height="${height * 0.3}" rx="8" fill="#cfe8c6"/>
<path d="${streets}" stroke="#fff" stroke-width="7" fill="none"/><path d="${river}" stroke="#a9d3f0" stroke-width="14" fill="none"/>
<path d="M${x} ${y}c-5-9-13-14-13-23a13 13 0 1 1 26 0c0 9-8 14-13 23z" fill="#e03131"/><circle cx="${x}" cy="${y - 23}" r="5" fill="#fff"/></svg>`;
}

/** The page that shows a place where there is no app for maps. */
export function mapPage(query: URLSearchParams): string {
  const [latitude, longitude] = [numberIn(query, 'mlat', -90, 90, 0), numberIn(query, 'mlon', -180, 180, 0)];
  const place = new URLSearchParams({ lat: String(latitude), lon: String(longitude), zoom: '15', width: '800', height: '500' });
  return `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Map</title>
<body style="margin:0;font:16px sans-serif"><img src="/maps/picture?${place.toString().replaceAll('&', '&amp;')}" style="width:100%" alt="Map">
<p style="padding:0 16px">${latitude.toFixed(6)}, ${longitude.toFixed(6)}</p>`;
}
