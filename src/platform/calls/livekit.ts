// First: it brings along what the client of the room needs and a phone's engine lacks.
import '@livekit/react-native';

export * from 'livekit-client';
