import { onlineManager, QueryClient } from '@tanstack/react-query';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { network } from '@/platform/network/network';

// Requests to the server wait for the network on phones too. Reads of local data say `networkMode: 'always'`.
onlineManager.setEventListener((setOnline) => {
  setOnline(network.isReachable());
  return network.onChange(setOnline);
});

/** The one query cache of the process. It has no settings of its own. */
export const queryClient = new QueryClient();

onClearPersonalData('query cache', () => queryClient.clear());
