import { useEffect, useState } from 'react';
import { clock } from '@/platform/basics/clock';

const MINUTE_MS = 60_000;
const today = () => new Date(clock.now()).toDateString();

/** Changes with the day. A device that slept over midnight notices within a minute: no timer of a whole night would wake it in time. */
export function useToday(): string {
  const [day, setDay] = useState(today);
  useEffect(() => {
    const timer = setInterval(() => setDay(today()), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return day;
}
