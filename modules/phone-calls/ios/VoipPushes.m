#import "VoipPushes.h"

#import <PushKit/PushKit.h>
#import <RNCallKeep/RNCallKeep.h>
#import <RNVoipPushNotification/RNVoipPushNotificationManager.h>

static const int kFailed = 1;

@interface VoipPushes () <PKPushRegistryDelegate>
@property (nonatomic, strong) PKPushRegistry *registry;
@end

@implementation VoipPushes

+ (void)start {
  static VoipPushes *shared;
  static dispatch_once_t once;
  dispatch_once(&once, ^{
    [RNCallKeep setup:@{
      @"appName" : @"Mivra",
      @"supportsVideo" : @YES,
      @"maximumCallGroups" : @"1",
      @"maximumCallsPerCallGroup" : @"1",
      @"includesCallsInRecents" : @NO,
    }];
    shared = [VoipPushes new];
    shared.registry = [[PKPushRegistry alloc] initWithQueue:dispatch_get_main_queue()];
    shared.registry.delegate = shared;
    shared.registry.desiredPushTypes = [NSSet setWithObject:PKPushTypeVoIP];
  });
}

- (void)pushRegistry:(PKPushRegistry *)registry didUpdatePushCredentials:(PKPushCredentials *)credentials forType:(PKPushType)type {
  [RNVoipPushNotificationManager didUpdatePushCredentials:credentials forType:(NSString *)type];
}

- (void)pushRegistry:(PKPushRegistry *)registry
    didReceiveIncomingPushWithPayload:(PKPushPayload *)payload
                              forType:(PKPushType)type
                withCompletionHandler:(void (^)(void))completion {
  NSDictionary *call = payload.dictionaryPayload;
  NSString * (^text)(NSString *) = ^NSString *(NSString *key) {
    id value = call[key];
    return [value isKindOfClass:NSString.class] && [value length] ? value : nil;
  };
  // Each push has to show a call, also one that names none; that one ends at once.
  BOOL isCall = text(@"callId") && [[NSUUID alloc] initWithUUIDString:text(@"callId")];
  NSString *callId = isCall ? text(@"callId") : NSUUID.UUID.UUIDString.lowercaseString;
  if (isCall) {
    [RNVoipPushNotificationManager addCompletionHandler:callId completionHandler:completion];
    [RNVoipPushNotificationManager didReceiveIncomingPushWithPayload:payload forType:(NSString *)type];
  }
  id hasVideo = call[@"hasVideo"];
  [RNCallKeep reportNewIncomingCall:callId
                             handle:text(@"callerId") ?: @"Mivra"
                         handleType:@"generic"
                           hasVideo:[hasVideo isKindOfClass:NSNumber.class] && [hasVideo boolValue]
                localizedCallerName:text(@"callerName") ?: @"Unknown Caller"
                    supportsHolding:NO
                       supportsDTMF:NO
                   supportsGrouping:NO
                 supportsUngrouping:NO
                        fromPushKit:YES
                            payload:nil
              withCompletionHandler:isCall ? nil : completion];
  if (!isCall) [RNCallKeep endCallWithUUID:callId reason:kFailed];
}

@end
